import { expect, test } from './site';

test('translations can be deleted although their recording is gone, and the list is there whatever the line does', async ({ page, person, site }) => {
  const talk = { kind: 'conversation', created_at: Date.now(), segments: [{ src: '你好', dst: 'Hello' }] };
  const sessions = [
    { ...talk, id: 'a', title: '已删录音的对话', archived: true, record_id: 'gone' },
    { ...talk, id: 'b', title: '旧对话' },
    { ...talk, id: 'c', title: '留下的对话' },
  ];
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': sessions });
  await person.open();
  const open = () => page.evaluate(() => window.__kxNavigateTo('talk-records'));
  const remove = async (title: string) => {
    await page.getByText(title).tap();
    await page.getByRole('button', { name: '删除', exact: true }).tap();
  };
  await open();
  await remove('已删录音的对话');
  await expect(page.getByText('已删录音的对话')).toHaveCount(0);

  // The deletion ends on the next visit, while that reads the list.
  site.service.faults.add({ path: 'translate-sessions/b', delayMs: 600, times: 1 });
  await remove('旧对话');
  await page.goBack();
  site.service.faults.add({ path: 'translate-sessions', delayMs: 1200, times: 1 });
  await open();
  await expect(page.getByText('旧对话')).toHaveCount(0);
  await expect(page.locator('#od-rc-count')).toHaveText('共 1 条');

  await page.context().setOffline(true);
  await page.getByRole('button', { name: '对话', exact: true }).tap();
  await expect(page.getByText('翻译记录没有加载出来')).toBeVisible();
  await page.context().setOffline(false);
  await expect(page.getByText('留下的对话')).toBeVisible();
});
