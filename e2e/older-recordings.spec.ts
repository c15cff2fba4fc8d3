import { showOlder } from './older';
import { expect, test } from './site';

test('the home blocks show urgent todos and the week, and say what failed', async ({ page, person, site }) => {
  person.has({ title: '周会', todos: [{ title: '发报价', risk_level: 'L2' }, { title: '订会议室' }, '整理'] });
  site.service.faults.add({ path: 'aggregates/weekly-digest', status: 500 });
  await person.open();
  await showOlder(page, 'kx-home');
  const todos = page.locator('#kx-home-todo');
  await expect(todos).toContainText('共 3 条');
  await expect(page.locator('#kx-home-memory')).toContainText('记忆加载失败');
  await todos.getByRole('button', { name: '发报价' }).click();
  await expect(page.locator('.kx-zdt .t1')).toHaveText('周会');
});
