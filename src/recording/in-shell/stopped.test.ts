/*
 * Puts small fake shells in `window.KestroNative` and checks what becomes of a recording when the
 * shell refuses its end, answers late, names another id or reports too little. Sessions mostly
 * begin with `NativeCapture.open()` and end through `sendNativeRecording`; `strayRecording` then
 * finds what is still running, and `endStray`, `leaveStray` or `finishUnended` ends it. Results
 * are read from the upload queue, from the notes about recordings, or from a mock put in place of
 * `App._uploadNative`. The tests share `shellRecorder.unended`, local storage and the queue, so
 * these are emptied before each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App, define } from '../../core';
import { saveTokens } from '../../net/session/tokens';
import { isOwnerless, nativeNote, noteNative, uploadQueue } from '../../pipeline';
import type { RecoverableSession } from '../../shell';
import { noteSession } from '../recording';
import { RecordingSession } from '../session';
import { finishUnended } from './finish-unended';
import { NativeCapture } from './native-capture';
import { uploadNative } from './native-upload';
import { shellRecorder } from './shell-recorder';
import { recoverFromShell } from './shell-recovery';
import { leaveStray } from './stray-check';
import { sendNativeRecording } from './stopped';
import { endStray, strayRecording } from './stray';

/**
 * Kept from before the tests, since each of them overwrites the property and the hook below has to
 * put the first value back.
 */
const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));
// A session left in `unended` would be returned by `strayRecording` before it asks the fake shell,
// and a leftover row would break the expectations that compare the whole queue.
beforeEach(async () => {
  shellRecorder.unended = null;
  localStorage.removeItem('kx_native_recordings');
  for (const { id } of (await uploadQueue.summary()).items) await uploadQueue.delete(id);
});

/**
 * After a refused end, `strayRecording` hands back the very session held in `unended`, so this is
 * a second try with the same key and owner. Null and undefined are both skipped: there is nothing
 * to end, or the shell gave no answer.
 */
async function endRefused(): Promise<void> {
  const stray = await strayRecording();
  if (stray) await endStray(stray);
}

// A shell can refuse by rejecting or by resolving with an object that reports no finished
// recording. Both have to reach the `catch` of `sendNativeRecording`, which is where the session
// is stored as `unended`.
test.each([
  ['an error', () => Promise.reject(new Error('busy'))],
  ['its answer', async () => ({ ok: false }) as object],
])('a recording whose end was refused by %s is stray until another try ends it', async (_, refuse) => {
  let recording = true;
  let refuses = true;
  // The status follows `recording`, which only a successful stop clears. The last expectation
  // therefore needs both `unended` emptied and a stop that the shell has really carried out.
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    async stopRecording() {
      if (refuses) return refuse();
      recording = false;
      return { id: 'one', durationSec: 60 };
    },
    getRecordingStatus: async () => ({ recording, paused: false }),
    listRecoverable: async () => ({ items: [] }),
  };
  await sendNativeRecording(new RecordingSession(await NativeCapture.open(), 'ref'));
  expect(await strayRecording()).not.toBeNull();
  refuses = false;
  await finishUnended('one');
  expect(await strayRecording()).toBeNull();
});

// The row is marked `unfinished`, so the queue has to go through `_finishNative` before there is
// anything to upload.
test('a queued recording is uploaded once the recorder is free, and its tries until then don’t count', async () => {
  const sent: string[] = [];
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'waits', state: 'ready' }] }),
    async uploadRecording(id) {
      sent.push(id);
      return { ok: true, status: 200, body: '{"ok":true,"data":{"id":"record"}}' };
    },
  };
  saveTokens({ access: 'token' });
  define({ _finishNative: finishUnended, loadList: async () => undefined });
  const payload = { id: 'waits', title: '', duration_sec: 60, client_ref: 'ref', dft: '', unfinished: true };
  await uploadQueue.enqueue('native', payload, { isUntried: true });
  Object.assign(App, { recording: true });
  // Ten passes while `App.recording` is true. If they counted as tries, `retries` would not be 0
  // below; if they reached the shell, `sent` would hold more than one id at the end.
  for (let minute = 0; minute < 10; minute++) await uploadQueue.scan('periodic');
  expect((await uploadQueue.summary()).items).toMatchObject([{ retries: 0, failed: false }]);
  Object.assign(App, { recording: false });
  await uploadQueue.scan('periodic');
  expect(sent).toEqual(['waits']);
});

// In the first case the report names "later" while the session's capture is "earlier", so
// `originOf` passes on only the owner. `toEqual` ignores undefined properties, so `{}` matches
// that object and proves that the session itself, with its key, was not used. Without a name
// nothing may be uploaded, as nobody can tell which recording has ended.
test.each([['its name', { id: 'later', durationSec: 60 }, ['later', {}]], ['no name', { durationSec: 60 }, undefined]])(
  'a later recording that the shell ends with %s isn’t mistaken for the one whose end it had refused',
  async (_, report, expected) => {
    const upload = vi.fn();
    define({ _uploadNative: upload });
    let refuses = true;
    window.KestroNative = {
      startRecording: async () => ({ id: 'earlier' }),
      async stopRecording() {
        if (refuses) throw new Error('busy');
        return report;
      },
      getRecordingStatus: async () => ({ recording: true, paused: false }),
      listRecoverable: async () => ({ items: [] }),
    };
    await sendNativeRecording(new RecordingSession(await NativeCapture.open(), 'ref'));
    refuses = false;
    await endRefused();
    // Keeps the first and fourth arguments of the upload, the id and the origin; the duration and
    // the report don't matter here.
    expect(upload.mock.calls.map(([id, , , session]) => [id, session])).toEqual(expected ? [expected] : []);
  },
);

// The refusal already queues a row through `keepUnfinished`. The failed upload has to update that
// row instead of adding a second one.
test('a recording whose end was refused, and whose upload then fails, is queued only once', async () => {
  define({ _uploadNative: uploadNative });
  let refuses = true;
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    async stopRecording() {
      if (refuses) throw new Error('busy');
      return { id: 'one', durationSec: 60 };
    },
    getRecordingStatus: async () => ({ recording: true, paused: false }),
    listRecoverable: async () => ({ items: [] }),
    uploadRecording: async () => ({ ok: false, status: 0, body: '' }),
  };
  await sendNativeRecording(new RecordingSession(await NativeCapture.open(), 'ref'));
  refuses = false;
  await endRefused();
  // `toMatchObject` also compares the length of an array, so this means exactly one row. Its error
  // has changed from that of the unfinished recording to that of the upload, whose status was 0.
  expect((await uploadQueue.summary()).items).toMatchObject([{ nativeId: 'one', lastError: 'HTTP 0' }]);
});

// The refusal leaves the recording reachable in two ways, through its queue row and through
// `unended`. Whichever begins, the other must join the running upload.
test.each(['the queue', 'its recorder'])('a recording whose end was refused is uploaded only once: %s begins', async (first) => {
  define({ _uploadNative: uploadNative, _finishNative: finishUnended, loadList: async () => undefined, setActive: async () => undefined });
  saveTokens({ access: 'token' });
  let refuses = true;
  // The upload stays open until `answer` is called, so that the second way begins while the first
  // is still sending.
  let answer!: (reply: object) => void;
  const uploadRecording = vi.fn(() => new Promise<never>((resolve) => (answer = resolve as never)));
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    async stopRecording() {
      if (refuses) throw new Error('busy');
      return { id: 'one', durationSec: 60 };
    },
    getRecordingStatus: async () => ({ recording: refuses, paused: false }),
    listRecoverable: async () => ({ items: [] }),
    recoverRecording: async () => ({ id: 'one' }),
    uploadRecording,
  };
  await sendNativeRecording(new RecordingSession(await NativeCapture.open(), 'ref'));
  refuses = false;
  // The row is found by "ref", the key that the session was created with.
  const ways = [() => uploadQueue.sendNow('ref'), endRefused];
  if (first !== 'the queue') ways.reverse();
  const sending = ways[0]!();
  // The second way may begin only when the first has reached the shell; otherwise the order in the
  // test's name would not be certain.
  await vi.waitFor(() => expect(uploadRecording).toHaveBeenCalled());
  const joined = ways[1]!();
  // Gives the second way time to make a wrong second call. Checked at once, the expectation could
  // pass merely because that call had not happened yet.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(uploadRecording).toHaveBeenCalledOnce();
  answer({ ok: true, status: 200, body: '{"ok":true,"data":{"id":"record"}}' });
  await Promise.all([sending, joined]);
  await vi.waitFor(async () => expect((await uploadQueue.summary()).items).toEqual([]));
});

// The stop for the first recording is asked before the second starts but answered after, so the
// answer names "take 1" although "take 0" was meant.
test('when a late answer ends the next recording, both are still uploaded with their own data', async () => {
  const upload = vi.fn();
  define({ _uploadNative: upload });
  const items: RecoverableSession[] = [];
  let obey!: () => void;
  const late = new Promise<void>((resolve) => (obey = resolve));
  window.KestroNative = {
    async startRecording() {
      // A new recording ends the one before.
      items.forEach((item) => (item.state = 'ready'));
      // The length is read before the push, so the ids are "take 0" and "take 1".
      items.push({ id: `take ${items.length}`, state: 'recording', durationSec: 60 });
      return items.at(-1);
    },
    async stopRecording() {
      await late;
      items.forEach((item) => (item.state = 'ready'));
      // Read only after `late` has resolved, hence the id of whichever recording is the newest by
      // then.
      return { id: items.at(-1)!.id, durationSec: 60 };
    },
    getRecordingStatus: async () => ({ recording: items.at(-1)?.state === 'recording', paused: false }),
    listRecoverable: async () => ({ items }),
  };
  const begin = async () => {
    const session = new RecordingSession(await NativeCapture.open(), 'ref');
    noteSession(session);
    return session;
  };
  const first = await begin();
  // Not awaited: the stop has to be pending while the second recording begins. `obey` then
  // releases it, and the later stop finds `late` already resolved.
  const sending = sendNativeRecording(first);
  const second = await begin();
  obey();
  await sending;
  await sendNativeRecording(second);
  expect(upload.mock.calls.map(([id, , , session]) => [id, session])).toEqual([['take 0', first], ['take 1', second]]);
});

// The shell splits one recording in two. The first part has the session's id and keeps "ref"; the
// second needs a key of its own, or the service would take both for the same upload.
test.each([
  ['names it', 'one', 'two', { id: 'two' }],
  ['doesn’t', 'three', 'four', {}],
])('when the shell goes on under another id, and %s at the end, both parts are uploaded under their own keys', async (_, first, second, named) => {
  define({ _uploadNative: uploadNative, loadList: async () => undefined, setActive: async () => undefined });
  saveTokens({ access: 'token' });
  // For the message about the recovered part.
  document.body.classList.add('phone-screen');
  const sent: string[][] = [];
  const items: RecoverableSession[] = [{ id: first, state: 'recording', durationSec: 60 }];
  window.KestroNative = {
    startRecording: async () => ({ id: first }),
    async stopRecording() {
      items[0]!.state = 'interrupted';
      items.push({ id: second, state: 'ready' });
      return { durationSec: 60, ...named };
    },
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    // A copy, because the fake goes on changing `items` and a list that was handed out earlier
    // must not change with it.
    listRecoverable: async () => ({ items: structuredClone(items) }),
    recoverRecording: async (id) => ({ id, durationSec: 60 }),
    async uploadRecording(id, _url, _headers, { client_ref }) {
      sent.push([id, client_ref!]);
      // An uploaded part leaves the list, so the recovery doesn't find it again.
      items.splice(items.findIndex((item) => item.id === id), 1);
      return { ok: true, status: 200, body: `{"ok":true,"data":{"id":"record of ${id}"}}` };
    },
  };
  const session = new RecordingSession(await NativeCapture.open(), 'ref');
  noteSession(session);
  await sendNativeRecording(session);
  await recoverFromShell();
  // The negated matcher accepts any key that doesn't contain "ref".
  expect(sent).toEqual([[second, expect.not.stringMatching('ref')], [first, 'ref']]);
});

// The shell's stop applies to whatever is running, so a retry for "last" during the start of
// "next" would end the wrong recording.
test('finishing a recording whose end was refused doesn’t end one that is just starting', async () => {
  let stops = 0;
  let answer!: (started: { id: string }) => void;
  const shell: typeof KestroNative = (window.KestroNative = {
    startRecording: async () => ({ id: 'last' }),
    async stopRecording() {
      stops++;
      throw new Error('busy');
    },
    getRecordingStatus: async () => ({ recording: true, paused: false }),
    listRecoverable: async () => ({ items: [] }),
  });
  await sendNativeRecording(new RecordingSession(await NativeCapture.open(), 'ref'));
  // `shell` is the object in `window.KestroNative`, so this replaces the start there. The new one
  // stays unanswered while `finishUnended` runs.
  shell.startRecording = () => new Promise((resolve) => (answer = resolve));
  const next = NativeCapture.open();
  await expect(finishUnended('last')).rejects.toThrow('busy');
  // The one stop comes from `sendNativeRecording` above.
  expect(stops).toBe(1);
  // Lets the pending start finish inside this test, so that it doesn't reach into the next.
  answer({ id: 'next' });
  await next;
});

// The list shows "latest" as ready and "dropped" as recording, so `strayId` prefers the running
// one to the one with the latest note. The stop's report has no id, so the row must get its id
// from the stray session.
test('discarding a stray recording keeps that one back, not the latest with a note', async () => {
  for (const id of ['dropped', 'latest']) noteNative(id, { clientRef: id });
  const items: RecoverableSession[] = [{ id: 'latest', state: 'ready' }, { id: 'dropped', state: 'recording' }];
  window.KestroNative = {
    async stopRecording() {
      items[1] = { id: 'dropped', state: 'ready' };
      return { durationSec: 60 };
    },
    getRecordingStatus: async () => ({ recording: true, paused: false }),
    listRecoverable: async () => ({ items: [...items] }),
  };
  await leaveStray((await strayRecording())!);
  // `failed` comes from the `stopped` mark of `keepUnsent`: the row waits for the user.
  expect((await uploadQueue.summary()).items).toMatchObject([{ nativeId: 'dropped', failed: true }]);
});

// Nothing is noted about the recording, so its owner is unknown. Both ways end it in the shell,
// but neither may give it to the signed-in user.
test.each([['ended', endStray], ['discarded', leaveStray]])(
  'a stray recording without a known owner that is %s is neither uploaded nor claimed, and its notification goes',
  async (_, end) => {
    const upload = vi.fn();
    const replaceNotification = vi.fn();
    define({ _uploadNative: upload });
    window.KestroNative = {
      stopRecording: async () => ({ id: 'anyone’s', durationSec: 60 }),
      getRecordingStatus: async () => ({ recording: true, paused: false }),
      listRecoverable: async () => ({ items: [{ id: 'anyone’s', state: 'ready' }] }),
      updateRecordingKeepAlive: replaceNotification,
    };
    await end((await strayRecording())!);
    expect(replaceNotification).toHaveBeenCalled();
    expect(upload).not.toHaveBeenCalled();
    expect(isOwnerless('anyone’s')).toBe(true);
  },
);

// The report names "rest" with 0.4 seconds, too short to upload, though the 3600 seconds of
// "meeting" are still in the shell's list. `sendFinished` claims the rest and leaves the meeting
// to `recoverLater`.
test('when the shell goes on under another id just before the end, the recording is uploaded, though the rest is too short', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const upload = vi.fn(async () => false as const);
  define({ _uploadNative: upload });
  saveTokens({ access: 'token' });
  window.KestroNative = {
    startRecording: async () => ({ id: 'meeting' }),
    stopRecording: async () => ({ id: 'rest', durationSec: 0.4 }),
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'meeting', state: 'ready', durationSec: 3600 }] }),
  };
  const session = new RecordingSession(await NativeCapture.open(), 'ref');
  noteSession(session);
  await sendNativeRecording(session);
  expect(isOwnerless('rest')).toBe(false);
  // `recoverLater` first loads its module, so its timer can't be set before the import has
  // settled. Advancing the clock earlier would pass over nothing.
  await vi.dynamicImportSettled();
  await vi.advanceTimersByTimeAsync(15_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(upload).toHaveBeenCalledWith('meeting', 3600, expect.anything()));
});

// The first end gives "rest" a key of its own. The second runs `claimNative` on the same id again,
// which must leave that key alone.
test('a recording that the shell names again at the end of another keeps its upload key', async () => {
  const upload = vi.fn(async () => false as const);
  define({ _uploadNative: upload });
  window.KestroNative = {
    startRecording: async () => ({ id: 'meeting' }),
    stopRecording: async () => ({ id: 'rest', durationSec: 60 }),
    listRecoverable: async () => ({ items: [] }),
  };
  const session = new RecordingSession(await NativeCapture.open(), 'ref');
  await sendNativeRecording(session);
  const key = nativeNote('rest')!.clientRef;
  // Set by hand to repeat the end as after a refusal: `sendNativeRecording` then passes an empty
  // id to the shell.
  shellRecorder.unended = session;
  await sendNativeRecording(session);
  expect(nativeNote('rest')!.clientRef).toBe(key);
});

// Only the note about "begun" is left, as after a reload. "rest" is running without a note, so
// `strayRecording` gives it a new key but takes the owner from the last noted recording.
test('when the shell goes on under another id, and the page is killed, the rest still belongs to the same user', async () => {
  noteNative('begun', { clientRef: 'key', owner: 'another' });
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: true, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'begun', state: 'interrupted' }, { id: 'rest', state: 'recording' }] }),
  };
  const rest = await strayRecording();
  expect(rest).toMatchObject({ capture: { nativeId: 'rest' }, owner: 'another', clientRef: expect.not.stringMatching('key') });
});

/**
 * Pairs the session's clock with the ids that may be deleted. The shell reports 0.4 seconds both
 * times: at 0 the clock is below `MISTAP_SEC` and "one" is discarded, at 600 the report is doubted
 * and the sound stays.
 */
const SHORT_REPORTS: [number, string[]][] = [[0, ['one']], [600, []]];

test.each(SHORT_REPORTS)('a silent report about a recording of %i seconds deletes only a mis-tap', async (seconds, expected) => {
  const discarded: string[] = [];
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    stopRecording: async () => ({ id: 'one', durationSec: 0.4 }),
    discardRecording: async (id) => discarded.push(id),
  };
  const session = new RecordingSession(await NativeCapture.open(), 'ref');
  session.correctClock(seconds);
  await sendNativeRecording(session);
  expect(discarded).toEqual(expected);
});
