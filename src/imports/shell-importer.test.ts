/*
 * Tests how the shell's import list becomes tasks of the page, with a faked shell, a replaced
 * fetch and a movable clock. Each test gives window.KestroNative a list, runs rounds of sync and
 * checks the tasks or the calls that reached the shell. Tasks stay listed from one test to the
 * next, so the later tests look theirs up by id, and the first one, which compares the whole list,
 * must stay first.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { App, on, recordings } from '../core';
import type { NativeImportItem } from '../shell';
import { clearTokens, saveTokens } from '../net/session/tokens';
import { userLeaves } from '../net/user-change';
import { recordingOwner, UNKNOWN } from '../pipeline';
import { noteNativeImports, noteOrder } from './native-notes';
import { sendDue } from './page-uploads';
import { claimInShell, newNativeTask, retryInShell, sync } from './shell-importer';
import { addTask, importTasks, ownerlessTasks, removeTask } from './task-list';

// Brings back the real clock, fetch and loadList after a test has spied on them. Tasks, tokens and
// window.KestroNative aren't reset.
afterEach(() => vi.restoreAllMocks());

App.loadList = async () => undefined;
let isReachable = true;
window.fetch = async () =>
  isReachable ? Response.json({ ok: true, data: { items: [] } }) : new Response('<html>Bad gateway', { status: 502 });
saveTokens({ access: 'token' });
noteOrder('picker');
noteOrder('card');

/**
 * A single round without the timer of mirrorShell, so a test decides when the list is read. Staged
 * files are dropped.
 */
const syncOnce = () => sync(() => undefined);
const itemOf = (fields: Partial<NativeImportItem>) => ({ name: '会.wav', size: 1, mime: '', ...fields }) as NativeImportItem;

/** Moves the phone's clock. */
const pass = (ms: number) => {
  // The time is fixed once per call and starts from the already moved clock: 60 and then 30
  // seconds make 90, and between calls the clock stands still.
  const now = Date.now() + ms;
  vi.spyOn(Date, 'now').mockImplementation(() => now);
};

test('a failed upload of the card is repeated automatically, with growing pauses and a limit', async () => {
  const item = itemOf({ id: 'card', sourceKind: 'pen', state: 'failed', errorCategory: 'upload_failed', errorMessage: 'HTTP 401' });
  const retryImportTask = vi.fn(async () => undefined);
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }), retryImportTask };
  await syncOnce();
  expect(importTasks()).toMatchObject([{ state: 'upload_failed', err: '' }]);
  expect(retryImportTask).not.toHaveBeenCalled();
  // Each pair holds the minutes that pass and the total of retries after them. The first retry is
  // due within a minute; half a minute later the second isn't yet, but another minute later it is.
  for (const [minutes, tries] of [[1, 1], [0.5, 1], [1, 2], [30, 3]] as const) {
    pass(minutes * 60_000);
    await sendDue();
    await vi.waitFor(() => expect(retryImportTask).toHaveBeenCalledTimes(tries));
    // The retry has set the task to 'queued', so this round takes the shell's failure for a new
    // one, counts it and sets the next pause.
    await syncOnce();
  }
  const passHours = async (hours: number) => {
    for (let hour = 0; hour < hours; hour++) {
      pass(3_600_000);
      await sendDue();
      await syncOnce();
    }
  };
  await passHours(3);
  // No round follows the seventh retry until the service is unreachable, so its failure is first
  // seen then.
  pass(3_600_000);
  await sendDue();
  await vi.waitFor(() => expect(retryImportTask).toHaveBeenCalledTimes(7));
  // A night without the service, which cuts off this upload, neither uses up the last try nor uploads anything in vain.
  isReachable = false;
  await syncOnce();
  await passHours(12);
  expect(retryImportTask).toHaveBeenCalledTimes(7);
  isReachable = true;
  // Twelve hours with the service back bring just one more upload, the eighth: after that the
  // limit holds.
  await passHours(12);
  expect(retryImportTask).toHaveBeenCalledTimes(8);
});

test.each(['startImportTasks', 'retryImportTask'] as const)('a failing %s is repeated automatically', async (operation) => {
  const state = operation === 'startImportTasks' ? 'staged' : 'failed';
  const item = itemOf({ id: operation, state, errorMessage: 'HTTP 401' });
  // Only the first call is refused. Unless noteRefusal gives the task a time for another try, the
  // second call never comes.
  const take = vi.fn(async () => undefined).mockRejectedValueOnce(new Error('bridge error'));
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }), [operation]: take };
  // Sync makes no task for a staged file. This one stands for a file that the user has confirmed,
  // which startConfirmed finds as 'queued' and starts.
  if (item.state === 'staged') addTask(newNativeTask(item));
  for (const tries of [1, 2]) {
    await syncOnce();
    pass(60_000);
    await sendDue();
    await vi.waitFor(() => expect(take).toHaveBeenCalledTimes(tries));
  }
});

test('a failure counts once, and its pause isn’t prolonged, however often the app is killed and opened again', async () => {
  const item = itemOf({ id: 'failed-once', state: 'failed', errorMessage: 'timeout' });
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }), retryImportTask: async () => undefined };
  const listed = () => importTasks().find(({ nativeId }) => nativeId === item.id)!;
  const openAgain = async () => {
    // A killed app loses its list of imports.
    removeTask(listed());
    // The task is built again from the note of the counted failure. The nextRetryAt in it makes
    // the task begin as 'upload_failed', so the shell's report isn't a new failure.
    await syncOnce();
  };
  await syncOnce();
  const { nextRetryAt } = listed();
  // Nine starts take 90 seconds. If each one counted, retries would grow and nextRetryAt would
  // move along with the clock.
  for (let start = 0; start < 9; start++) {
    pass(10_000);
    await openAgain();
  }
  expect(listed()).toMatchObject({ retries: 1, nextRetryAt });
  // The next upload fails while the app is closed.
  await sendDue();
  // The retry has written a note without nextRetryAt but with the one counted failure. The new
  // task therefore begins as 'queued', and the reported failure raises its count to 2.
  await openAgain();
  expect(listed().retries).toBe(2);
});

test('nothing is uploaded when the session turns out to have ended', async () => {
  const item = itemOf({ id: 'signed-out', state: 'failed', errorMessage: 'timeout' });
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }) };
  await syncOnce();
  pass(60_000);
  // Just the next request ends the session while it is under way; later ones get the usual answer.
  vi.spyOn(window, 'fetch').mockImplementationOnce(async () => {
    clearTokens();
    return Response.json({ ok: false, error: { code: 'UNAUTHORIZED' } }, { status: 401 });
  });
  await sendDue();
  // Restoring the mocks doesn't bring the tokens back, and the later tests need a session.
  saveTokens({ access: 'token' });
  expect(importTasks().find(({ nativeId }) => nativeId === item.id)).toMatchObject({ state: 'upload_failed' });
});

test('an upload whose answer was lost is found in the list of recordings, not repeated; a failed transcription is', async () => {
  const items = ['heard', 'heard late'].map((id) => itemOf({ id, state: 'failed', errorMessage: 'timeout' }));
  // This file has arrived, and only its transcription failed: the task gets a recId.
  const untold = itemOf({ id: 'untold', state: 'failed', errorCategory: 'transcribe_failed', recordId: 'of untold' });
  const retryImportTask = vi.fn(async (_id: string) => undefined);
  const listImportTasks = async () => ({ items: [...items, untold] });
  window.KestroNative = { listImportTasks, retryImportTask, cancelImportTask: async () => undefined };
  const list = (...ids: string[]) => {
    // The items have no clientRef, so newNativeTask uses the shell's id as the reference, and the
    // records must carry the same one.
    App.records = ids.map((id) => ({ id: `of ${id}`, summary: '纪要', metadata: { client_ref: id } }));
  };
  list('heard', 'untold');
  await syncOnce();
  // From here on, a reload of the list also finds 'heard late', which the first round couldn't.
  vi.spyOn(App, 'loadList').mockImplementation(async () => list('heard', 'heard late', 'untold'));
  pass(60_000);
  await sendDue();
  const taskOf = (id: string) => importTasks().find(({ nativeId }) => nativeId === id)!;
  for (const { id } of items) expect(taskOf(id)).toMatchObject({ recId: `of ${id}`, state: 'done' });
  // The record is listed, too, but with a known recId the search for a lost reply is skipped and
  // the shell is asked to repeat the work.
  await retryInShell(taskOf('untold'));
  // Imports of earlier tests are due, too.
  const retried = retryImportTask.mock.calls.map(([id]) => id);
  expect(retried).toContain('untold');
  expect(retried).not.toContain('heard late');
});

test('an import that the user claims while the line is being checked is listed once', async () => {
  const items = ['failing', 'claimed'].map((id) => itemOf({ id, state: 'failed', errorMessage: 'timeout' }));
  noteNativeImports(['failing'], { generateSummary: true });
  noteNativeImports(['claimed'], { owner: UNKNOWN, generateSummary: true });
  window.KestroNative = { listImportTasks: async () => ({ items }), retryImportTask: async () => undefined };
  const claimed = addTask({ ...newNativeTask(items[1]!), owner: UNKNOWN, state: 'upload_failed' });
  // The new failure of 'failing' makes the round check the service. The claim falls into this
  // wait, after the round has read its notes.
  vi.spyOn(window, 'fetch').mockImplementationOnce(async () => {
    await claimInShell(claimed);
    throw new TypeError('Failed to fetch');
  });
  await syncOnce();
  expect(claimed.owner).toBe(recordingOwner());
  expect(ownerlessTasks()).toEqual([]);
});

test('a chosen file is not offered to the next user when the last one leaves while the line is being checked', async () => {
  const items = [itemOf({ id: 'unsent', state: 'failed', errorMessage: 'timeout' }), itemOf({ id: 'private', state: 'staged' })];
  noteNativeImports(['unsent', 'private'], { generateSummary: true });
  window.KestroNative = { listImportTasks: async () => ({ items }) };
  // The check is never answered, so the round can end only because the user leaves. Without the
  // unsent import there would be no check, and the staged file would be offered at once.
  const check = vi.spyOn(window, 'fetch').mockReturnValueOnce(new Promise(() => undefined));
  const offer = vi.fn();
  const round = sync(offer).catch(() => undefined);
  await vi.waitFor(() => expect(check).toHaveBeenCalled());
  userLeaves();
  await round;
  expect(offer).not.toHaveBeenCalled();
});

test('an import of a deleted recording stays hidden while the shell still lists it', async () => {
  const item = itemOf({ id: 'deleted', state: 'failed', recordId: 'gone', errorMessage: 'HTTP 404' });
  window.KestroNative = { listImportTasks: async () => ({ items: [item] }) };
  // Sync drops items of hidden records before applyItem, which would otherwise add a task.
  recordings.hide('gone', true);
  await syncOnce();
  expect(importTasks().some(({ nativeId }) => nativeId === 'deleted')).toBe(false);
});

test('a file without a name doesn’t hide the ones after it', async () => {
  const items = ['nameless', 'next'].map((id) => {
    // An explicit undefined replaces the default name. Both items pass through the same loop,
    // where an exception at the first would keep the second from being listed.
    return itemOf({ id, name: id === 'next' ? '会.wav' : undefined, state: 'transcribing', recordId: `of ${id}` });
  });
  window.KestroNative = { listImportTasks: async () => ({ items }) };
  await syncOnce();
  expect(importTasks().map(({ name }) => name)).toEqual(expect.arrayContaining(['recording.media', '会.wav']));
});

test('hundreds of listed imports are added together, and cost next to nothing later', async () => {
  const items = Array.from({ length: 300 }, (_, index) => itemOf({ id: `old-${index}`, state: 'done', recordId: `r${index}` }));
  window.KestroNative = { listImportTasks: async () => ({ items }) };
  const onChange = vi.fn();
  on('imports-changed', onChange);
  await syncOnce();
  const done = importTasks().filter(({ nativeId, state }) => nativeId.startsWith('old') && state === 'done');
  expect(done).toHaveLength(300);
  // The 300 additions are announced by one event, not one each.
  expect(onChange).toHaveBeenCalledTimes(1);
  // The page syncs every two seconds.
  await syncOnce();
  const read = vi.spyOn(Storage.prototype, 'getItem');
  const parse = vi.spyOn(JSON, 'parse');
  await syncOnce();
  // One read per item would make at least 300; the bound leaves room for a fixed number per round.
  expect(read.mock.calls.length).toBeLessThan(50);
  expect(parse.mock.calls.filter(([text]) => text?.length > 10_000)).toHaveLength(0);
});
