/*
 * Runs the pending queue against a fake service: `window.fetch` answers from the `records` map, so
 * a test moves a recording along by changing its record there. The queue is installed once for all
 * tests, and its entries, listeners and running follows outlast the test that made them. Tests
 * therefore use ids of their own, and the order of the tests matters.
 */
import { expect, test, vi } from 'vitest';
import { App, emit, on, recordings, type Recording } from '../../core';
import { followExpired } from './follow-expired';
import { restoreEntries } from './pending-entries';
import { installPendingQueue, pending } from './pending-queue';
// Otherwise it is fetched for the first toast, which could then come after the second.
import '../../core/feedback/result-toasts';

/** The service's records. */
const records = new Map<string, Recording>();
// The id is the last part of the address. An id without a record yields NOT_FOUND, which ends a
// follow as "gone".
window.fetch = async (input) => {
  const data = records.get(String(input).split('/').at(-1)!);
  return Response.json(data ? { ok: true, data } : { ok: false, error: { code: 'NOT_FOUND' } });
};

App.loadList = async () => undefined;
installPendingQueue();

const rows = () => pending.rows().map(({ recId }) => recId);

test('a recording is followed until the service confirms its deletion', async () => {
  const ended: (string | undefined)[] = [];
  // Only "done" counts here, because hiding and leaving emit "gone" for the same recordings.
  on('pending-changed', ({ recId, state }) => state === 'done' && ended.push(recId));
  // Lists show the rows as they are at the last event.
  let shown: string[] = [];
  on('pending-changed', () => (shown = rows()));
  for (const id of ['kept', 'gone']) {
    const record = { id, metadata: { asr_pending: true } };
    records.set(id, record);
    pending.enqueue(record);
    recordings.hide(id, true);
    // Comes after `hide`, so that listeners reading the rows at this event no longer find the
    // recording. The entry itself stays, since it hasn't expired.
    emit('record-hidden', { id });
  }
  expect(shown).toEqual([]);
  records.delete('gone');
  records.set('kept', { id: 'kept', summary: '纪要' });
  const pollUntil = (expected: () => void) => vi.waitFor(() => {
    // Cuts the pause of 2.5 s short, which would outlast the default patience of `waitFor`. A kick
    // during a request has no effect, hence one at each attempt.
    pending.kick();
    expected();
  });
  await pollUntil(() => expect(pending.has('gone')).toBe(false));
  // "kept" already has its minutes, but answers about a hidden recording are not applied, so its
  // end isn't announced yet.
  expect(ended).toEqual([]);
  recordings.hide('kept', false);
  expect(rows()).toEqual(['kept']);
  await pollUntil(() => expect(ended).toEqual(['kept']));
});

test('a change by the user survives an answer that was requested before it', async () => {
  records.set('named', { id: 'named', title: '录音', summary: '纪要' });
  const { fetch } = window;
  window.fetch = async (...args) => {
    const answer = await fetch(...args);
    // Falls between the moment noted before the request and the storing of its answer, so the
    // older title in the answer must lose while its summary is still taken.
    recordings.amend('named', () => ({ title: '周会' }));
    return answer;
  };
  const record: Recording = { id: 'named', title: '录音', enrichment_status: 'processing' };
  recordings.put(record);
  pending.enqueue(record);
  await vi.waitFor(() => expect(pending.has('named')).toBe(false));
  expect(recordings.get('named')).toMatchObject({ title: '周会', summary: '纪要' });
});

test.each([
  ['a memo too short for minutes', '买牛奶。', {}],
  ['a transcript whose minutes nobody wants', '我们决定把发布日期推到下周一。', { wantsSummary: false }],
])('%s is reported as ready, in the app and as a notification', async (_, transcript, options) => {
  const notifyResult = vi.fn(async () => undefined);
  window.KestroNative = { notifyResult };
  document.getElementById('kxReadyToast')?.remove();
  records.set('memo', { id: 'memo', title: '闪念', transcript });
  pending.enqueue({ id: 'memo' }, 'import', options);
  await vi.waitFor(() => expect(notifyResult).toHaveBeenCalledWith({ recordId: 'memo', title: '闪念', decisions: 0, todos: 0 }));
  await vi.waitFor(() => expect(document.getElementById('kxReadyToast')?.textContent).toContain('转写已完成 · 查看'));
});

test('expired recordings don’t slow down the requests for new ones', async () => {
  // If these were followed too, the pause would be 21 × 900 = 18,900 ms. With the new one alone it
  // is the larger of 2500 and 900.
  const expired = Array.from({ length: 20 }, (_, index) => ({ recId: `old ${index}`, expiredAt: 1, startedAt: 1 }));
  localStorage.setItem('kx_pending_v1', JSON.stringify(expired));
  restoreEntries();
  const record = { id: 'new', metadata: { asr_pending: true } };
  records.set('new', record);
  const timers = vi.spyOn(window, 'setTimeout');
  pending.enqueue(record);
  // The pause before the next request.
  await vi.waitFor(() => expect(timers.mock.calls.map(([, ms]) => ms)).toContain(2500));
});

test('expired recordings are asked for one after the other, past one without an answer; failures, and those of days ago, are no news', async () => {
  const notifyResult = vi.fn(async () => undefined);
  window.KestroNative = { notifyResult };
  const ids = ['oldest', 'older', 'old', 'failed', 'today', 'unanswered'];
  for (const id of ids) records.set(id, id === 'failed' ? { id, metadata: { asr_failed: true } } : { id, summary: '纪要' });
  // Three hours is past the two hours that an entry lives, but within the day in which its end is
  // still news.
  const [today, longAgo] = [Date.now() - 3 * 3_600_000, Date.now() - 3 * 86_400_000];
  // The address of the sound was lost.
  const entries = ids.map((recId) => ({
    recId,
    expiredAt: 1,
    startedAt: ['today', 'failed'].includes(recId) ? today : longAgo,
    localAudio: { url: null },
  }));
  localStorage.setItem('kx_pending_v1', JSON.stringify(entries));
  restoreEntries();
  const { fetch } = window;
  let [running, most] = [0, 0];
  window.fetch = async (...args) => {
    const id = String(args[0]).split('/').at(-1)!;
    if (id === 'unanswered') return new Promise(() => undefined);
    // The test before still follows a recording.
    if (!ids.includes(id)) return fetch(...args);
    most = Math.max(most, ++running);
    // Keeps each request open for a while, so that overlapping ones would raise `most` above 1.
    await new Promise((resolve) => setTimeout(resolve, 10));
    running--;
    return fetch(...args);
  };
  // The clocks stay real, so ages and deadlines are still measured from the present.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  followExpired();
  // The last entry, "unanswered", goes first and holds the turn for 30 s, so none has ended after
  // 29 s.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(pending.list()).toHaveLength(6);
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(100);
    expect(pending.list()).toHaveLength(1);
  });
  vi.useRealTimers();
  window.fetch = fetch;
  expect(most).toBe(1);
  await expect.poll(() => notifyResult.mock.calls).toEqual([[expect.objectContaining({ recordId: 'today' })]]);
  expect(document.body.textContent).not.toContain('这条没能整理好');
});
