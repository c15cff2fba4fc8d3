import type { Page } from '@playwright/test';
import { expect, test } from './site';

// The first start of this page on a phone that the version before it has filled. That version noted no owners, and stored the
// user's id as a number.

/** The recording of these seconds is made through the shell, as the earlier version did. Its page ends while it runs, or after it. */
function recordInShell(page: Page, hasEnded: boolean): Promise<void> {
  return page.evaluate(async (ends) => {
    await window.KestroNative!.startRecording!();
    await new Promise((resolve) => setTimeout(resolve, 1500));
    if (ends) await window.KestroNative!.stopRecording!();
  }, hasEnded);
}

function fillPhone(page: Page): Promise<void> {
  return page.evaluate(async () => {
    const user = JSON.parse(localStorage.kestro_user as string) as { id: string };
    const sound = new Blob([new Uint8Array(20_000)], { type: 'audio/webm' });
    const now = Date.now();
    // An import that failed for want of a token, listed by the shell and by the tab.
    const failed = { name: '访谈.mp3', size: 20_000, state: 'failed', errorCategory: 'upload_failed', errorMessage: 'HTTP 401' };
    const upload = { apiBase: location.origin, token: 'old', language: 'auto', generateSummary: true };
    await (await caches.open('local-shell-imports')).put('/import', new Response(sound));
    const task = {
      tid: 'imp_1', nativeId: 'import', native: true, name: '访谈.mp3', size: 20_000, fmt: 'mp3', state: 'upload_failed', pct: 0, recId: null,
      clientRef: 'import', err: '', retryable: true, errorCategory: '', sourceKind: 'file', language: 'auto', generateSummary: true,
    };
    sessionStorage.kx_import_tasks_v1 = JSON.stringify([task]);
    Object.assign(localStorage, {
      kestro_user: JSON.stringify({ ...user, id: Number(user.id) }),
      // The token is renewed at once, and the service's reply has the user's id again.
      kestro_access_exp: String(Math.floor(now / 1000) + 60),
      od_text_history: JSON.stringify([{ src: '你好', dst: 'Hello', when: new Date(now).toISOString() }]),
      'local-shell-imports': JSON.stringify([{ id: 'import', createdAt: now, sourceKind: 'file', retryable: true, upload, ...failed }]),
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
    const queue = (client_ref: string, state: object) => change.objectStore('uploads').add({
      type: 'web',
      payload: { blob: sound, title: '本机录音', duration_sec: 5, audioExt: 'webm', client_ref, dft: '', language: 'zh' },
      maxRetries: 8, createdAt: now - 3_600_000, leaseOwner: '', leaseUntil: 0, lastTrigger: 'periodic', ...state,
    });
    queue('waits', { retries: 1, nextRetryAt: now - 60_000, lastError: 'Failed to fetch' });
    const lastAttemptAt = now - 600_000;
    queue('given-up', { retries: 1, nextRetryAt: 0, lastError: 'HTTP 401', failed: true, terminal: true, lastAttemptAt });
    await new Promise((resolve) => (change.oncomplete = resolve));
    opening.result.close();
  });
}

test('what the version before this page has left on the phone belongs to its user, and is uploaded', async ({ page, person, site }) => {
  await person.putInShell();
  await person.open('/odalen/manifest.json');
  await recordInShell(page, true);
  await recordInShell(page, false);
  await fillPhone(page);
  await page.goto('/odalen/app/?embed=android');

  const rows = page.locator('.kx-rl-task');
  const arrived = () => site.service.shownRecords(person.phone).length;
  // It would say whose it is if it weren't fetched by itself once the card is near.
  await expect(rows.filter({ hasText: '待同步录音' })).toHaveText(/0:10\s+同步/);
  // Two recordings of the shell, and one of the queue.
  await expect.poll(arrived).toBe(3);
  await expect(rows.filter({ hasText: '访谈.mp3' })).toHaveCount(1);
  for (const title of ['本机录音', '访谈.mp3']) await rows.filter({ hasText: title }).getByRole('button', { name: '重试' }).tap();
  await expect.poll(arrived).toBe(5);
  expect(await page.evaluate(() => localStorage.od_text_history as string)).toContain('Hello');
});
