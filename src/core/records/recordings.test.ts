/*
 * Checks how the shared store of recordings merges what reaches it in any order: full reads, list
 * items, accepted changes and deletions. Most cases call `put`, `putList` and `amend` directly,
 * with a number from `moment` standing for the time of a request, so no real waiting is needed.
 * The others replace `window.fetch` and go through `App.loadList`, `reprocess` or the deletion
 * code. The store lives at module level, so it is emptied before each case.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { userLeaves } from '../../net/user-change';
import { signIn } from '../../net/user.fixture';
import { App } from '../app';
import { installRecordsStore, recordings, reprocess } from '.';
import { isFailed, isProcessing } from './progress';
import { finishDeletions, removeRecording } from './remove';
import type { Recording } from './recording';

installRecordsStore();
beforeEach(() => {
  signIn();
  // Clears the copies, but neither `App.activeId` nor the ids in the list: those show again as
  // soon as a case stores a recording with the same id.
  recordings.forgetAll();
});

test('changing or hiding a recording affects the list and the open recording alike', () => {
  App.records = [{ id: 'a', title: '旧' }, { id: 'b' }];
  App.activeRecord = recordings.put({ id: 'a', title: '旧', transcript: '全文' });
  recordings.amend('a', () => ({ title: '新' }));
  expect([App.records[0]!.title, App.activeRecord!.title]).toEqual(['新', '新']);
  // `App.activeId` isn't reset by hiding. The open recording becomes null because `isRead` fails
  // for a hidden id.
  recordings.hide('a', true);
  expect([App.records.map(({ id }) => id), App.activeRecord]).toEqual([['b'], null]);
});

test.each<[string, Partial<Recording>]>([
  ['lack', {}],
  ['are empty', { transcript: '', segments: [], todos: [] }],
])('a list updates a completely read recording without removing texts that its items %s', (_, texts) => {
  const whole: Recording = { id: 'a', transcript: '全文', segments: [{ text: '全文' }], summary: '纪要', todos: [{ title: '订票' }] };
  recordings.put({ ...whole, title: '旧', tags: ['旧'], metadata: { marks: [3], pinned: true } });
  recordings.putList([{ id: 'a', ...texts, title: '', tags: [], metadata: {} }]);
  // Empty texts in a list item count as missing, but an empty title or tag list is a real value.
  // Likewise `pinned` ends with the list's metadata, while `marks` outlasts it.
  expect(recordings.get('a')).toEqual({ ...whole, title: '', tags: [], metadata: { marks: [3] } });
});

test.each<[string, Omit<Recording, 'id'>, Omit<Recording, 'id'>, 'failed' | 'working' | 'done']>([
  ['an outdated list doesn’t restart it', { enrichment_status: 'done', summary: '纪要' }, { metadata: { asr_pending: true } }, 'done'],
  ['a failed one is restarted elsewhere', { metadata: { asr_failed: true } }, { metadata: { asr_pending: true } }, 'working'],
  ['minutes in the list end a failure', { enrichment_status: 'failed' }, { summary: '纪要', metadata: {} }, 'done'],
  ['a list without minutes doesn’t end it', { enrichment_status: 'processing' }, { metadata: {} }, 'working'],
])('processing of a recording: %s', (_, read, listed, expected) => {
  recordings.put({ id: 'a', ...read });
  recordings.putList([{ id: 'a', ...listed }]);
  const now = recordings.get('a')!;
  // Failure is asked first, so the second row also needs the merge to drop `asr_failed`: with both
  // flags and no words, the result would be "failed".
  expect(isFailed(now) ? 'failed' : isProcessing(now) ? 'working' : 'done').toBe(expected);
});

test('unchanged parts of a recording that is read again stay the same objects, so that they aren’t redrawn', () => {
  const read = (speaker: string) =>
    recordings.put({
      id: 'a',
      segments: [
        { text: '好', speaker: '甲' },
        { text: '对', speaker },
      ],
      metadata: { marks: [3], view_lang: speaker },
    });
  const before = read('乙');
  const same = read('乙');
  // `put` spreads its answer into a new object each time, so only the parts can stay identical.
  expect(same).not.toBe(before);
  expect(same.segments).toBe(before.segments);
  const now = read('丙');
  expect(now.segments).toEqual([{ text: '好', speaker: '甲' }, { text: '对', speaker: '丙' }]);
  // Segments are compared one by one: the changed speaker of the second doesn't replace the first.
  expect(now.segments![0]).toBe(before.segments![0]);
  expect(now.metadata!.marks).toBe(before.metadata!.marks);
});

test('a late reply doesn’t undo a change made after its request', () => {
  recordings.put({ id: 'a', title: '旧' });
  const asked = recordings.moment();
  // If `moment` returned 6, the counter is now 7 and this change is recorded at 8. As 8 > 6,
  // `putList` skips the item entirely, while `put` takes the transcript and applies the new title
  // on top.
  recordings.amend('a', () => ({ title: '新' }));
  recordings.putList([{ id: 'a', title: '旧' }], asked);
  recordings.put({ id: 'a', title: '旧', transcript: '全文' }, asked);
  expect(recordings.get('a')).toMatchObject({ title: '新', transcript: '全文' });
});

test('a late reply updates everything that wasn’t changed after its request', () => {
  recordings.put({ id: 'a', summary: '初稿', metadata: { summary_source: 'realtime_draft' } });
  const asked = recordings.moment();
  // The change is a function because it runs again on the late reply. There it spreads the reply's
  // metadata; a fixed object would bring "realtime_draft" back.
  recordings.amend('a', ({ metadata }) => ({ metadata: { ...metadata, view_lang: 'en' } }));
  const final: Recording = { id: 'a', summary: '终稿', metadata: { summary_source: 'asr' } };
  recordings.put(final, asked);
  expect(recordings.get('a')).toEqual({ ...final, metadata: { summary_source: 'asr', view_lang: 'en' } });
  // The reply to an older request comes last. The final minutes have no todos.
  recordings.put({ id: 'a', summary: '初稿', todos: [{ title: '订票' }] }, asked - 1);
  expect(recordings.get('a')).toMatchObject({ summary: '终稿' });
  expect(recordings.get('a')).not.toHaveProperty('todos');
});

test('a finished recording is stored even if a later request was answered during its processing', () => {
  const asked = recordings.moment();
  recordings.put({ id: 'a', metadata: { asr_pending: true } });
  // This reply is late too, but it is finished and the stored recording isn't, so `put` lets it
  // through.
  recordings.put({ id: 'a', transcript: '全文', summary: '纪要' }, asked);
  expect(recordings.get('a')).toMatchObject({ transcript: '全文', summary: '纪要' });
});

test('a late list keeps a recording that was made since, but none of a further page that was only read', async () => {
  const [old, listed, made] = ['old', 'listed', 'made'].map((id, day) => ({ id, created_at: `2026-03-0${day + 1}T09:00:00Z` }));
  App.records = [old!];
  window.fetch = async () => {
    // Runs while the list is being requested. Both recordings are stored after the request, so
    // that alone must not keep one: "made" is newer than the listed one, "old" is older.
    App.records = [recordings.put({ ...made! }), recordings.put({ ...old! })];
    return Response.json({ ok: true, data: { records: [listed], total_records: 3 } });
  };
  await App.loadList();
  expect(App.records.map(({ id }) => id)).toEqual(['made', 'listed']);
});

test('of many recordings read in a row, the last ones and the open one keep their transcripts in memory', () => {
  const ids = Array.from({ length: 30 }, (_, index) => `r${index}`);
  App.activeRecord = recordings.put({ id: 'r0' });
  for (const id of ids) recordings.put({ id, title: id, transcript: '全文', segments: [{ text: '好' }] });
  // Each `put` beyond 20 full recordings reduces the oldest that isn't open. r0 is passed over,
  // which leaves 19 places for r11 to r29.
  expect(ids.filter(recordings.isRead)).toEqual(['r0', ...ids.slice(-19)]);
  expect(recordings.get('r5')).toEqual({ id: 'r5', title: 'r5', metadata: {} });
});

test('new minutes replace the old ones whole, though the reply leaves out empty lists; a reply without minutes keeps them', async () => {
  recordings.put({ id: 'a', transcript: '全文', summary: '旧', decisions: ['旧'], todos: [{ title: '旧' }] });
  const answers = [{}, { summary: '新' }];
  window.fetch = async () => Response.json({ ok: true, data: answers.shift() });
  await reprocess('a', 'minutes');
  expect(recordings.get('a')).toMatchObject({ summary: '旧', decisions: ['旧'], todos: [{ title: '旧' }] });
  await reprocess('a', 'minutes');
  expect(recordings.get('a')).toEqual({ id: 'a', transcript: '全文', summary: '新' });
});

test('a recording whose deletion fails comes back; one that the service no longer has counts as deleted', async () => {
  // Runs each timer's callback at once, so the pauses of 1.5, 3 and 4.5 seconds between tries take
  // no time.
  const waits = vi.spyOn(window, 'setTimeout').mockImplementation((run) => (queueMicrotask(run as () => void), 0) as never);
  // The first removal uses up all four tries, the second gets 404, and the third gets status 200
  // with a NOT_FOUND body.
  const statuses = [500, 500, 500, 500, 404, 200];
  const body = '{"ok":false,"error":{"code":"NOT_FOUND"}}';
  window.fetch = async (_, init) => {
    const status = init?.method === 'DELETE' ? statuses.shift()! : 503;
    return new Response(status === 200 ? body : '{}', { status });
  };
  recordings.put({ id: 'a' });
  const refused = removeRecording('a');
  // Checked before awaiting: `removeRecording` hides the recording before its first `await`.
  expect(recordings.get('a')).toBeUndefined();
  expect([await refused, recordings.get('a')?.id, document.getElementById('kx-toast')?.textContent]).toEqual([false, 'a', '删除失败']);
  expect([await removeRecording('a'), recordings.get('a')]).toEqual([true, undefined]);
  expect(await removeRecording('a')).toBe(true);
  waits.mockRestore();
});

test('a deletion that was interrupted by closing the page is finished at the next start', async () => {
  recordings.put({ id: 'a' });
  window.fetch = () => new Promise(() => undefined);
  void removeRecording('a');
  // The page is closed, and opened with the cached list.
  recordings.forgetAll();
  recordings.put({ id: 'a' });
  window.fetch = async (_, init) => Response.json({ ok: init?.method === 'DELETE' });
  await finishDeletions();
  expect(recordings.get('a')).toBeUndefined();
  // `finishDeletions` doesn't wait for the removals it starts, so the stored note disappears only
  // some time later.
  await vi.waitFor(() => expect(Object.keys(localStorage).filter((key) => key.includes('deletion'))).toEqual([]));
  await finishDeletions();
  recordings.forgetAll();
  recordings.put({ id: 'a' });
  expect(recordings.get('a')).toBeDefined();
});

test('a failed deletion isn’t repeated as the next user', async () => {
  const waits = vi.spyOn(window, 'setTimeout').mockImplementation((run) => (queueMicrotask(run as () => void), 0) as never);
  // The user leaves during the first DELETE. Its failure would otherwise lead to three more tries,
  // which the signal taken at the start of the removal prevents.
  const deletions = vi.fn(userLeaves);
  window.fetch = async (_, init) => {
    if (init?.method === 'DELETE') deletions();
    return new Response('{}', { status: 500 });
  };
  await removeRecording('a');
  expect(deletions).toHaveBeenCalledTimes(1);
  waits.mockRestore();
});
