import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App, define } from '../../core';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { saveTokens } from '../../net/session/tokens';
import { noteNative, offlineQueue } from '../../pipeline';
import type { RecoverableSession } from '../../shell';
import { noteSession } from '../recording';
import { RecordingSession } from '../session';
import { finishUnended } from './finish-unended';
import { NativeCapture } from './native-capture';
import { uploadNative } from './native-upload';
import { leaveStray } from './stale-recording';
import { sendNativeRecording } from './stopped';
import { finishStray, strayLength } from './stray';

takeTurnsOnDisk();

const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));
beforeEach(async () => {
  for (const { id } of (await offlineQueue.summary()).items) await offlineQueue.delete(id);
});

test.each([
  ['an error', () => Promise.reject(new Error('busy'))],
  ['its answer', async () => ({ ok: false }) as object],
])('a recording whose end was refused by %s runs on only until it has been ended after all', async (_, refuse) => {
  let recording = true;
  let refuses = true;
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
  expect(await strayLength()).not.toBeNull();
  refuses = false;
  await finishUnended('one');
  expect(await strayLength()).toBeNull();
});

test('a recording that waits while the recorder is busy is sent as soon as it is free, however often that was asked', async () => {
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
  await offlineQueue.enqueue('native', payload, { isUntried: true });
  Object.assign(App, { recording: true });
  for (let minute = 0; minute < 10; minute++) await offlineQueue.scan('periodic');
  expect((await offlineQueue.summary()).items).toMatchObject([{ retries: 0, failed: false }]);
  Object.assign(App, { recording: false });
  await offlineQueue.scan('periodic');
  expect(sent).toEqual(['waits']);
});

test.each([['its name', { id: 'later', durationSec: 60 }, ['later', undefined]], ['no name', { durationSec: 60 }, undefined]])(
  'a later recording that the shell ends with %s is not taken for the one whose end it had refused',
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
    await finishStray(60);
    expect(upload.mock.calls.map(([id, , , session]) => [id, session])).toEqual(expected ? [expected] : []);
  },
);

test('a recording whose end was refused, and which a dead line then keeps here, waits once: whoever deletes the second row would lose it', async () => {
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
  await finishStray(60);
  expect((await offlineQueue.summary()).items).toMatchObject([{ nativeId: 'one', lastError: 'HTTP 0' }]);
});

test.each(['the queue', 'its recorder'])('a recording whose end was refused, and which %s then has, is sent by nobody else', async (first) => {
  define({ _uploadNative: uploadNative, _finishNative: finishUnended, loadList: async () => undefined, setActive: async () => undefined });
  saveTokens({ access: 'token' });
  let refuses = true;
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
  const ways = [() => offlineQueue.sendNow('ref'), () => finishStray(60)];
  if (first !== 'the queue') ways.reverse();
  const sending = ways[0]!();
  await vi.waitFor(() => expect(uploadRecording).toHaveBeenCalled());
  const joined = ways[1]!();
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(uploadRecording).toHaveBeenCalledOnce();
  answer({ ok: true, status: 200, body: '{"ok":true,"data":{"id":"record"}}' });
  await Promise.all([sending, joined]);
  await vi.waitFor(async () => expect((await offlineQueue.summary()).items).toEqual([]));
});

test('a shell that obeys so late that it ends the next recording gives that to nobody else: either is sent as itself', async () => {
  const upload = vi.fn();
  define({ _uploadNative: upload });
  const items: RecoverableSession[] = [];
  let obey!: () => void;
  const late = new Promise<void>((resolve) => (obey = resolve));
  window.KestroNative = {
    async startRecording() {
      // It has one recorder: whatever that did is over.
      items.forEach((item) => (item.state = 'ready'));
      items.push({ id: `take ${items.length}`, state: 'recording', durationSec: 60 });
      return items.at(-1);
    },
    async stopRecording() {
      await late;
      items.forEach((item) => (item.state = 'ready'));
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
  const sending = sendNativeRecording(first);
  const second = await begin();
  obey();
  await sending;
  await sendNativeRecording(second);
  expect(upload.mock.calls.map(([id, , , session]) => [id, session])).toEqual([['take 0', first], ['take 1', second]]);
});

test('what the shell begins just now is not ended in place of the last recording, whose end it had refused', async () => {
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
  shell.startRecording = () => new Promise((resolve) => (answer = resolve));
  const next = NativeCapture.open();
  await expect(finishUnended('last')).rejects.toThrow('busy');
  expect(stops).toBe(1);
  answer({ id: 'next' });
  await next;
});

test('what is dropped and ended without a name is set aside itself, not the latest that the page knows', async () => {
  noteNative('latest', { clientRef: 'latest' });
  const items: RecoverableSession[] = [{ id: 'latest', state: 'ready' }, { id: 'dropped', state: 'recording' }];
  window.KestroNative = {
    async stopRecording() {
      items[1] = { id: 'dropped', state: 'ready' };
      return { durationSec: 60 };
    },
    listRecoverable: async () => ({ items: [...items] }),
  };
  await leaveStray(60);
  expect((await offlineQueue.summary()).items).toMatchObject([{ nativeId: 'dropped', failed: true }]);
});

test.each([[0, ['one']], [600, []]])('a mis-tap leaves nothing behind; a report without sound about %i seconds deletes nothing', async (seconds, expected) => {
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
