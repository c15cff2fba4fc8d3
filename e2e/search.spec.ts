/*
 * Checks the search that covers both recordings and saved translations. Typing starts a search at
 * the service; when that can't be reached, fails or sends a malformed reply, matches among the
 * loaded recordings are shown, and an incomplete search is repeated once the network returns. The
 * helper search opens the field and types, while key presses on the field or a result open what
 * was found. Faults have to be in place before the text is typed, and cleared before a retry.
 */
import type { Page } from '@playwright/test';
import { expect, test } from './site';
import { gate, settle } from './timing';

const input = (page: Page) => page.getByRole('searchbox', { name: '搜索' });
/**
 * Recent searches are entries of the same class, so after reopening with an empty field this finds
 * those.
 */
const hits = (page: Page) => page.locator('.kx-gsearch-item');

/**
 * Opens the search only if its field isn't visible, so a test can call this repeatedly. It fills
 * in the text without pressing Enter; the page starts searching by itself after a short pause.
 */
async function search(page: Page, query: string): Promise<void> {
  if (!(await input(page).isVisible())) await page.getByRole('button', { name: '全局搜索' }).tap();
  await input(page).fill(query);
}

test('a search result opens the recording at the sentence that was found', async ({ page, person }) => {
  // Sentences start ten seconds apart, so number 60 starts at 600 seconds, the 10:00 expected in
  // the result. With 80 of them, the page has to scroll to show it.
  const segments = Array.from({ length: 80 }, (_, index) => ({
    speaker: 'A',
    text: index === 60 ? '预算是三万元。' : `第 ${index} 句话，谈的是别的。`,
    start_sec: index * 10,
  }));
  const transcript = segments.map(({ text }) => text).join('');
  person.has({ title: '预算会', transcript, segments, duration_sec: 800 }, { title: '另一场会', transcript: '没有' });
  await person.open();
  await search(page, '三万');
  await expect(hits(page)).toHaveCount(1);
  await expect(hits(page)).toContainText('10:00 · ');
  await input(page).press('Enter');
  await expect(page.getByRole('heading', { name: '预算会' })).toBeVisible();
  await expect(page.getByRole('tabpanel', { name: '转写' }).getByText('预算是三万元。')).toBeInViewport();
});

test('a search result whose recording no longer exists shows a message and opens no other recording', async ({ page, person, site }) => {
  person.has({ title: '已删除', created_at: '2026-01-01T08:00:00Z' }, { title: '还在' });
  await person.open();
  await expect(page.getByText('已删除')).toBeVisible();
  // The recording stays in the store, so the search still finds it; only reading it gives a 404.
  site.service.faults.add({ path: 'records/r1', status: 404, body: '{"ok":false,"error":{"code":"NOT_FOUND","message":"没有找到"}}' });
  await search(page, '已删除');
  await hits(page).first().tap();
  await expect(page.locator('#kx-toast')).toContainText('没有找到');
  await expect(page.locator('[data-proto-state="rec"]')).toBeVisible();
});

test('a saved translation that the search has found opens over the list, which is too long to have it', async ({ page, person, site }) => {
  const talk = { kind: 'conversation', created_at: Date.now() };
  // These 50 are stored first, which leaves 问路 and 红烧肉 at places 51 and 52, too far down for the
  // list to have them.
  const newer = Array.from({ length: 50 }, (_, at) => ({ ...talk, id: `${at}`, title: `新的对话 ${at}`, segments: [] }));
  Object.assign(site.service.store.account(person.phone).shelves, { 'translate-sessions': [
    ...newer,
    { ...talk, id: 'talk', title: '问路', segments: [{ src: '机场怎么走', dst: 'How do I get to the airport?' }] },
    { ...talk, id: 'text', kind: 'text', title: '红烧肉', lang_pair: 'zh:ja', segments: [{ src: '红烧肉', dst: '角煮' }] },
  ] });
  await person.open();
  await search(page, '机场');
  await hits(page).filter({ hasText: '问路' }).press('Enter');
  await expect(page.getByRole('dialog', { name: '问路' })).toBeVisible();
  await page.keyboard.press('Escape');
  const list = page.locator('#od-rc-list');
  await expect(list).toContainText('新的对话 0');

  await page.goBack();
  await search(page, '红烧肉');
  // A translation of the kind text opens in a view of its own, not in the dialog used for a
  // conversation.
  await hits(page).filter({ hasText: '角煮' }).press('Enter');
  await expect(page.locator('#od-tt-dst')).toHaveText('角煮');
  await page.goBack();
  await expect(list).toBeVisible();
});

test('a late reply to an earlier search doesn’t replace newer results', async ({ page, person, site }) => {
  person.has({ title: '甲方会议' }, { title: '乙方会议' });
  await person.open();
  const line = gate();
  // Only the first search is held, as the fault applies once. Waiting for its hit before typing
  // again makes sure that it isn't the second search that gets held.
  const asked = site.service.faults.add({ path: 'search', until: line.opened, times: 1 }).hit;
  // Picks the reply by the query that was sent, since both searches go to the same path.
  const late = page.waitForResponse((response) => response.request().postData()?.includes('甲方') === true);
  await search(page, '甲方');
  await expect(page.getByText('搜索中…')).toBeVisible();
  await asked;
  await search(page, '乙方');
  await expect(hits(page)).toContainText(['乙方会议']);
  line.open();
  await (await late).finished();
  // Gives the page time to handle the late reply; without it, the check below could pass too
  // early.
  await settle(page);
  await expect(hits(page)).toContainText(['乙方会议']);

  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '全局搜索' }).tap();
  await expect(hits(page)).toHaveText(['乙方', '甲方']);
});

test('offline, the loaded recordings are searched; back online, the search is repeated by itself', async ({ page, person, context }) => {
  person.has({ title: '产品周会' }, { title: '客户来访', people: ['林晓'] });
  await person.open();
  await search(page, '周会');
  await expect(hits(page)).toContainText(['score']);
  await context.setOffline(true);
  await search(page, '产品');
  await expect(page.getByText('本机结果 (1) · 离线')).toBeVisible();
  await search(page, '林晓');
  await expect(hits(page)).toContainText(['客户来访']);
  // Without a local match, being offline is reported instead of 没有找到, because the service might
  // still know one. That verdict comes only after the repeated search.
  await search(page, '别的');
  await expect(page.getByText('当前离线')).toBeVisible();
  await context.setOffline(false);
  await expect(page.getByText('没有找到“别的”')).toBeVisible();
});

test('if only the search of the service has failed, its results follow when the network is back', async ({ page, person, site }) => {
  // The list has only the beginning of a transcript.
  person.has({ title: '预算会' }, { title: '例会', transcript: `${'我们先看一下新版本的进度。'.repeat(20)}最后谈了预算。` });
  await person.open();
  site.service.faults.add({ path: 'search', status: 502 });
  await search(page, '预算');
  await expect(hits(page)).toContainText(['预算会']);
  site.service.faults.clear();
  await page.evaluate(() => dispatchEvent(new Event('online')));
  // Its 预算 comes after 20 × 13 = 260 characters of transcript, so only the service can find it.
  await expect(hits(page).filter({ hasText: '例会' })).toBeVisible();
});

test('complete results stay where they are when the network is back', async ({ page, person }) => {
  person.has(...Array.from({ length: 30 }, () => ({ title: '产品周会' })));
  await person.open();
  // On so low a screen 30 results don't fit, so a list drawn anew from its top would lose the last
  // one from view.
  await page.setViewportSize({ width: 390, height: 400 });
  await search(page, '周会');
  await hits(page).last().scrollIntoViewIfNeeded();
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await settle(page);
  await expect(hits(page).last()).toBeInViewport();
});

test('a failed search can be retried; signing out deletes the recent searches', async ({ page, person, site }) => {
  person.has({ title: 'a+b (<i>)' });
  await person.open();
  await expect(page.getByText('a+b')).toBeVisible();
  site.service.faults.add({ path: '*', status: 500 });
  await search(page, '没有的');
  await expect(page.getByText('搜索不可用')).toBeVisible();
  site.service.faults.clear();
  await page.getByText('搜索不可用').tap();
  await expect(page.getByText('没有找到“没有的”')).toBeVisible();

  await search(page, 'B (<I');
  await expect(page.locator('.kx-gsearch-hl').first()).toHaveText('b (<i');
  await page.evaluate(() => window.KestroAuth.logout(false));
  expect(await page.evaluate(() => localStorage.getItem('kx_recent_searches'))).toBeNull();
});

test('Enter searches for newly typed text instead of opening a result of the previous search', async ({ page, person }) => {
  person.has({ title: '预算会' }, { title: '例会' });
  await person.open();
  await search(page, '预算');
  await expect(hits(page)).toContainText(['预算会']);
  // Typed and sent at once: after a short pause, the search would begin by itself, and Enter would open its result.
  await input(page).evaluate((field: HTMLInputElement) => {
    field.value = '例会';
    field.dispatchEvent(new InputEvent('input'));
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  });
  // The first Enter has only searched; the second, below, opens the result.
  await expect(hits(page)).toContainText(['例会']);
  await expect(hits(page).first()).not.toContainText('预算');
  await input(page).press('Enter');
  await expect(page.getByRole('heading', { name: '例会' })).toBeVisible();
});

test('a malformed reply to a search doesn’t hide the matches among the loaded recordings', async ({ page, person, site }) => {
  person.has({ title: '产品周会' });
  await person.open();
  await expect(page.getByText('产品周会')).toBeVisible();
  // The reply claims success but holds a null where a hit should be, so it fails only when its
  // content is used.
  site.service.faults.add({ path: 'search', status: 200, body: '{"ok":true,"data":{"hits":[null]}}' });
  await search(page, '周会');
  await expect(hits(page)).toContainText(['产品周会']);
});
