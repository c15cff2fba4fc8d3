import type { Page } from '@playwright/test';
import { refusal } from './refusal';
import { expect, test } from './site';
import { gate, settle } from './timing';

// The first start of this page on a phone that the version before it has filled. That version noted no owners, and stored the
// user's id as a number.

/** Records through the shell, as the earlier version did, and returns the recording's id. The last one is interrupted by the next page. */
function recordInShell(page: Page, hasEnded: boolean): Promise<number> {
  return page.evaluate(async (ends) => {
    const { id } = (await window.KestroNative!.startRecording!())!;
    await new Promise((resolve) => setTimeout(resolve, 1500));
    if (ends) await window.KestroNative!.stopRecording!();
    return Number(id);
  }, hasEnded);
}

/** `failed`: recordings of the shell that the earlier version has tried to upload at each of its starts. */
function fillPhone(page: Page, ...failed: number[]): Promise<void> {
  return page.evaluate(async (nativeIds) => {
    const user = JSON.parse(localStorage.kestro_user as string) as { id: string };
    const sound = new Blob([new Uint8Array(20_000)], { type: 'audio/webm' });
    const now = Date.now();
    // An import that failed for want of a token, listed by the shell and by the tab.
    const failure = { name: '访谈.mp3', size: 20_000, state: 'failed', errorCategory: 'upload_failed', errorMessage: 'HTTP 401' };
    const upload = { apiBase: location.origin, token: 'old', language: 'auto', generateSummary: true };
    await (await caches.open('local-shell-imports')).put('/import', new Response(sound));
    const task = {
      tid: 'imp_1', nativeId: 'import', native: true, name: '访谈.mp3', size: 20_000, fmt: 'mp3', state: 'upload_failed', pct: 0, recId: null,
      clientRef: 'import', err: '', retryable: true, errorCategory: '', sourceKind: 'file', language: 'auto', generateSummary: true,
    };
    // One whose file only the earlier version's page had.
    const fileless = { ...task, tid: 'imp_2', nativeId: '', native: false, name: '讲座.mp3', clientRef: '', err: '网络错误' };
    sessionStorage.kx_import_tasks_v1 = JSON.stringify([task, fileless]);
    localStorage.removeItem('kx_first_user');
    Object.assign(localStorage, {
      kestro_user: JSON.stringify({ ...user, id: Number(user.id) }),
      // The token is renewed at once, and the service's reply has the user's id again.
      kestro_access_exp: String(Math.floor(now / 1000) + 60),
      od_text_history: JSON.stringify([{ src: '你好', dst: 'Hello', when: new Date(now).toISOString() }]),
      'local-shell-imports': JSON.stringify([{ id: 'import', createdAt: now, sourceKind: 'file', retryable: true, upload, ...failure }]),
      'local-shell-card': JSON.stringify({
        paired: { address: 'C4:RD:00:00:00:01', name: 'Halvane-07', lastConnectedAt: now },
        recordings: [{ name: 'on-card', bytes: 40_000, kind: null }],
      }),
    });
    const opening = indexedDB.open('kx_offline_queue_v1', 1);
    opening.onupgradeneeded = () => {
      const uploads = opening.result.createObjectStore('uploads', { keyPath: 'id', autoIncrement: true });
      uploads.createIndex('by_next_retry_at', 'nextRetryAt');
    };
    await new Promise((resolve) => (opening.onsuccess = resolve));
    const change = opening.result.transaction('uploads', 'readwrite');
    const queue = (type: string, payload: object, state: object) => change.objectStore('uploads').add({
      type,
      payload: { title: '本机录音', duration_sec: 5, dft: '', ...payload },
      retries: 1, maxRetries: 8, createdAt: now - 3_600_000, leaseOwner: '', leaseUntil: 0, lastTrigger: 'periodic', ...state,
    });
    const web = { blob: sound, audioExt: 'webm', language: 'zh' };
    queue('web', { ...web, client_ref: 'waits' }, { nextRetryAt: now - 60_000, lastError: 'Failed to fetch' });
    const givenUp = { nextRetryAt: 0, failed: true, terminal: true, lastError: 'HTTP 401', lastAttemptAt: now - 600_000 };
    queue('web', { ...web, client_ref: 'given-up' }, givenUp);
    for (const start of ['first', 'second']) for (const id of nativeIds) queue('native', { id, client_ref: `${id} ${start}` }, givenUp);
    await new Promise((resolve) => (change.oncomplete = resolve));
    opening.result.close();
  }, failed);
}

test('what the version before this page has left on the phone belongs to its user, and is uploaded', async ({ page, person, site }) => {
  // The recordings are processed at once.
  site.service.stepMs = 0;
  await person.putInShell();
  await page.addInitScript(() => (window.localCard.world.near = false));
  await person.open('/odalen/manifest.json');
  const failed = await recordInShell(page, true);
  await recordInShell(page, true);
  await recordInShell(page, false);
  await fillPhone(page, failed);
  await page.goto('/odalen/app/?embed=android');

  const rows = page.locator('.kx-rl-task');
  const arrived = () => site.service.shownRecords(person.phone).length;
  // No word between them, such as that it isn't fetched by itself once the card is near.
  await expect(rows.filter({ hasText: '待同步录音' })).toHaveText(/0:10\s+同步/);
  // Two recordings of the shell, and one of the queue.
  await expect.poll(arrived).toBe(3);
  await expect(rows.filter({ hasText: '讲座.mp3' })).toHaveText(/文件已失效.*重新选择/s);
  const again = page.getByRole('button', { name: '重试' });
  const failures = rows.filter({ has: again });
  await expect(failures).toHaveText([/访谈.mp3/, /本机录音/, /本机录音/]);
  // An arriving recording moves the rows, and the list ignores taps at that moment.
  const listed = page.locator('.kx-rl-row');
  for (const left of [1, 0]) {
    await expect(listed).toHaveCount(4 - left);
    await failures.last().locator(again).tap();
    await expect(failures).toHaveCount(1 + left);
  }
  await expect(listed).toHaveCount(5);
  await again.tap();
  // A sheet explains the failure first.
  await page.getByRole('dialog').locator(again).tap();
  await expect.poll(arrived).toBe(6);
  expect(await page.evaluate(() => localStorage.od_text_history as string)).toContain('Hello');
});

test('what the version before this page has left isn’t uploaded to the next user', async ({ page, person, site: { service } }) => {
  const next = `139${person.phone.slice(3)}`;
  await page.clock.install();
  await person.putInShell();
  await person.open('/odalen/manifest.json');
  const failed = await recordInShell(page, true);
  await recordInShell(page, false);
  await fillPhone(page, failed);
  service.faults.add({ method: 'POST', path: 'records', ...refusal(503, 'UNAVAILABLE', '维护中') });
  await page.goto('/odalen/app/?embed=android');
  // The interrupted recording has been merged.
  await expect(page.locator('.kx-rl-task', { hasText: '等待上传' })).toHaveCount(2);

  await page.evaluate(() => window.KestroAuth.logout());
  service.faults.clear();
  await page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), next);
  // The sign-in screen doesn't notice a sign-in by script.
  await page.reload();
  await expect(page.getByText('共 0 段')).toBeVisible();
  // By then, interrupted recordings have been looked for, and failed uploads are due again.
  await page.clock.runFor(60_000);
  await settle(page);
  await expect(page.locator('.kx-rl-task')).toHaveText([/待同步录音.*还没归到你的账号/]);
  expect(service.shownRecords(next)).toEqual([]);
});

test('a recording that the version before this page has queued several times has one row, and none once it is found at the service', async ({
  page,
  person,
  site: { service },
}) => {
  await person.putInShell();
  await person.open('/odalen/manifest.json');
  const [arrived, unsent] = [await recordInShell(page, true), await recordInShell(page, true)];
  await fillPhone(page, arrived, unsent);
  await page.evaluate((id) => window.KestroNative!.discardRecording!(String(id)), arrived);
  person.has({ title: '周会', metadata: { client_session_id: String(arrived) } });
  const list = gate();
  service.faults.add({ method: 'GET', path: 'records', until: list.opened });
  await page.goto('/odalen/app/?embed=android');

  const native = async () => (await page.evaluate(() => window.__kxOfflineSummary())).items.filter(({ type }) => type === 'native');
  const rows = page.locator('.kx-rl-task', { hasText: '上传失败' });
  // The third one was made by the page.
  await expect(rows).toHaveCount(3);
  const [last] = (await native()).slice(-1);
  await page.locator(`[data-local-key="upload:${last!.id}"]`).getByRole('button', { name: '删除本机录音' }).tap();
  await page.getByRole('button', { name: '确认删除' }).tap();
  await expect(rows).toHaveCount(2);
  expect((await native()).map(({ nativeId }) => nativeId)).toEqual([String(arrived), String(arrived)]);
  list.open();
  await expect(rows).toHaveCount(1);
  expect(await native()).toEqual([]);
});
