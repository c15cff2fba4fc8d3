/*
 * Tests older surfaces of the app: the blocks of the home screen and, for one recording, its long
 * page, speakers, stored sound and draft. A test that needs a hidden surface calls `showOlder`
 * after the app has been opened, because that changes the style sheets of the loaded page. The
 * tests of one recording share a `beforeEach` that gives the person two recordings and opens 'a'.
 * Several add a fault with `times: 1`, see the failure told to the user, and then repeat the step
 * with success.
 */
import type { Page } from '@playwright/test';
import { silence } from '../local/service/silence';
import { meeting } from './meeting';
import { showOlder } from './older';
import { expect, test } from './site';

const said = (page: Page) => page.locator('#kx-toast');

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

test.describe('one recording', () => {
  test.beforeEach(async ({ page, person, site }) => {
    const record = meeting(20, { id: 'a' });
    // `metadata` is spread again, because an object with `audio_path` alone would replace all that
    // `meeting` has put there.
    person.has({ ...record, metadata: { ...record.metadata, audio_path: 'audio' } }, { id: 'b', title: '乙会', created_at: '2020-01-01' });
    site.service.store.saveAudio('a', 'audio/wav', silence(48, 8000));
    await person.open();
    await page.locator('.phone-rec-list').getByText('新版本进度与发布安排').tap();
  });

  test('the long page pins, edits and keeps a note, and a failed save loses nothing', async ({ page, person, site }) => {
    await showOlder(page, 'kx-minutes');
    const minutes = page.locator('#kx-minutes');
    // The pin is set before the note is saved, so the later check of the stored metadata can show
    // that saving a note keeps it.
    await minutes.getByRole('button', { name: '置顶' }).tap();
    await expect(minutes.getByRole('button', { name: '已置顶' })).toBeVisible();

    const note = minutes.getByLabel('我的备注');
    await note.fill('问一下预算');
    site.service.faults.add({ path: 'records/a', method: 'PATCH', status: 500, times: 1 });
    await minutes.getByRole('button', { name: '保存备注' }).tap();
    await expect(said(page)).toHaveText('保存失败');
    // The text stays in its field after the failure, so the second tap on the button sends it
    // without typing it again.
    await expect(note).toHaveValue('问一下预算');
    await minutes.getByRole('button', { name: '保存备注' }).tap();
    await expect(said(page)).toHaveText('备注已保存');
    // What else the recording holds went along.
    expect(site.service.store.account(person.phone).records[0]!.final.metadata).toMatchObject({ user_note: '问一下预算', pinned: true, audio_path: 'audio' });

    await minutes.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '编辑转写' }).tap();
    await page.getByLabel('标题').fill('改过的名字');
    await page.getByRole('button', { name: '保存', exact: true }).tap();
    await expect(minutes.getByRole('heading', { name: '改过的名字' })).toBeVisible();
  });

  test('a speaker is named for this recording; a refused name is told', async ({ page, site }) => {
    await showOlder(page, 'kx-rec-insights');
    const voices = page.locator('#kx-rec-insights');
    const name = voices.getByLabel('说话人名称');
    // The fault is used up by the first attempt. The second Enter, after the dialog has been
    // closed, sends the same name and succeeds.
    site.service.faults.add({ path: 'records/a/speakers', method: 'PUT', status: 500, times: 1 });
    await voices.getByTitle('点击改名').first().tap();
    await name.fill('小林');
    await page.keyboard.press('Enter');
    await expect(page.getByRole('dialog')).toContainText('网络');
    await page.keyboard.press('Escape');
    // What was typed is still there.
    await expect(name).toHaveValue('小林');
    await name.press('Enter');
    await expect(voices.getByRole('button', { name: '小林' }).first()).toBeVisible();
  });

  test('a sound that was kept on the device is heard without a network', async ({ page, site }) => {
    // Both containers are needed: the bar stores and deletes the sound, and the button that plays
    // it is on the long page.
    await showOlder(page, 'kx-offline-audio', 'kx-minutes');
    const bar = page.locator('#kx-offline-audio');
    site.service.faults.add({ path: 'agent/audio/a', status: 404, times: 1 });
    await bar.getByRole('button', { name: '离线缓存' }).tap();
    await expect(bar).toContainText('缓存失败：HTTP 404');
    await bar.getByRole('button', { name: '重试' }).tap();
    // The size fits the sound from `beforeEach`: 48 × 8000 samples of two bytes are 768,000 bytes,
    // and 768,000 / 1024 = 750.
    await expect(bar).toContainText('750 KB');
    // From here on, requests for the sound get no answer, as this fault has no `times`. If the
    // player's time still advances, the sound comes from the copy on the device.
    site.service.faults.add({ path: 'agent/audio/a', drop: 'request' });
    await page.locator('#kx-minutes').getByRole('button', { name: '播放', exact: true }).tap();
    await expect(page.locator('#kx-minutes .z-ptime')).toContainText(/00:0[1-9]/);
    await bar.getByRole('button', { name: '删除缓存' }).tap();
    await expect(bar.getByRole('button', { name: '离线缓存' })).toBeVisible();
  });

  test('a waiting draft is shown in full; without one the user is told', async ({ page }) => {
    // Calls the app's own function for the recording that is open, so the test doesn't depend on a
    // button that leads there.
    const show = () => page.evaluate(() => window.__kxZDraft(window.__kx_app.activeRecord!));
    await expect(page.locator('.kx-zdt .t1')).toHaveText('新版本进度与发布安排');
    // Answers in place of the service with two waiting approvals. The first isn't an email, so the
    // draft has to be found by its tool and not by its position.
    await page.route('**/agent/runs?record_id=a', (route) => route.fulfill({ json: { ok: true, data: { runs: [{ pending_approvals: [{ tool_name: 'create_project' }, { tool_name: 'draft_external_email', risk: 'L2', args: { to: 'a@b.c', subject: '报价', body: '您好' } }] }] } } }));
    await show();
    await expect(page.getByRole('dialog', { name: '邮件草稿' })).toContainText('高风险外发 · 确认后才会发给对方');
    await page.getByRole('button', { name: '去确认发送' }).tap();
    await expect(page.locator('[data-proto-state="confirm"]')).toBeVisible();
    // Without the route, the request reaches the local service again, which has no waiting draft
    // for this recording.
    await page.unroute('**/agent/runs?record_id=a');
    await show();
    await expect(said(page)).toHaveText('本次录音暂无待确认草稿');
  });
});
