import { beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core';
import { saveTokens } from '../../net/session/tokens';
import { pending } from '../minutes/pending-queue';
import { sendRecording } from './first-try';
import { enqueue, removeQueued, summary } from './queued-uploads';
import { scan, sendNow } from './send-queued';

const native = (id: string) => ({ id, client_ref: `${id}'s`, title: '', duration_sec: 3600, dft: '', size_bytes: 115_000_000 });
const web = (key: string) => {
  const payload = { client_ref: key, title: '', duration_sec: 3600, dft: '', audioExt: 'webm', language: 'zh' };
  return { ...payload, blob: new Blob(['said']) };
};
const reply = (id: string) => `{"ok":true,"data":{"id":"${id}"}}`;

/** The running uploads, each with the function that answers it. */
let sent: { [name: string]: (status: number, body: string) => void } = {};

beforeEach(async () => {
  // An earlier test may have left faked timers, and the queue's contents outlast a test; both are
  // reset before anything new is sent.
  vi.useRealTimers();
  for (const { id } of (await summary()).items) await removeQueued(id);
  sent = {};
  saveTokens({ access: 'token' });
  App.loadList = async () => undefined;
  window.fetch = async () => Response.json({ ok: false, error: { code: 'NOT_FOUND' } });
  window.KestroNative = {
    uploadRecording: (id) => new Promise((answer) => (sent[id] = (status, body) => answer({ ok: true, status, body }))),
  };
  vi.spyOn(XMLHttpRequest.prototype, 'send').mockImplementation(function (this: XMLHttpRequest, form) {
    sent[(form as FormData).get('client_ref') as string] = (status, responseText) => {
      // Both are read-only getters on the prototype, so the values are defined on this one request
      // before its load event fires.
      Object.defineProperties(this, { status: { value: status }, responseText: { value: responseText } });
      this.dispatchEvent(new ProgressEvent('load'));
    };
  });
});

test('new recordings are uploaded side by side, each only once, and without being queued', async () => {
  const drop = vi.fn();
  const copy = { savedSec: () => 0, drop };
  // The second call for a finds the first one's upload running and waits for it, so one answer
  // serves both.
  const sending = [sendRecording('native', native('a'), {}), sendRecording('native', native('a'), {}), sendRecording('web', web('b'), { copy })];
  await vi.waitFor(() => expect(Object.keys(sent)).toEqual(expect.arrayContaining(['a', 'b'])));
  expect((await summary()).items).toEqual([]);
  expect(drop).not.toHaveBeenCalled();
  // Answering b first shows that it didn't have to wait for a.
  sent.b!(200, reply('from b'));
  sent.a!(200, reply('from a'));
  expect(await Promise.all(sending)).toMatchObject([{ id: 'from a' }, { id: 'from a' }, { id: 'from b' }]);
  expect((await summary()).items).toEqual([]);
  expect(drop).toHaveBeenCalledOnce();
});

test('a failed first upload doesn’t count as a retry, and the user can retry at once', async () => {
  const sending = sendRecording('web', web('c'), {});
  await vi.waitFor(() => expect(sent).toHaveProperty('c'));
  // A page that isn't the service's JSON form has no message of its own, and 502 has no gateway
  // text, which leaves HTTP 502 as the error.
  sent.c!(502, '<html>');
  expect(await sending).toMatchObject({ kept: { lengthSec: 3600, savedSec: 3600 } });
  expect((await summary()).items).toMatchObject([{ retries: 0, failed: false, lastError: 'HTTP 502' }]);
  sent = {};
  void sendNow('c');
  await vi.waitFor(() => expect(sent).toHaveProperty('c'));
  sent.c!(200, reply('from c'));
  await vi.waitFor(async () => expect((await summary()).items).toEqual([]));
});

test.each([['the shell', 'native', native('long')], ['the page', 'web', web('long')]] as const)(
  'an upload by %s that has no answer after fifteen minutes is queued, and may still arrive',
  async (who, type, payload) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
    const sending = sendRecording(type, payload, {});
    await vi.waitFor(() => expect(sent).toHaveProperty('long'));
    // These are the fifteen minutes of the title, in milliseconds: the wait ends but the upload
    // doesn't, so sendRecording queues the recording and returns undefined.
    await vi.advanceTimersByTimeAsync(900_000);
    expect(await sending).toBeUndefined();
    expect((await summary()).items).toMatchObject([{ type, isLate: true, failed: false, kept: { savedSec: 3600 } }]);
    const follow = vi.spyOn(pending, 'enqueue');
    // The answering function is kept before sent is emptied, for the first upload is still to be
    // answered after the scan.
    const { long } = sent;
    sent = {};
    expect(await scan('periodic')).toMatchObject({ skipped: 1 });
    expect(sent).toEqual({});
    long!(200, reply(`from ${who}`));
    await vi.waitFor(async () => expect((await summary()).items).toEqual([]));
    // Needs its own wait: delivered empties the queue before it hands the record to pending.
    await vi.waitFor(() => expect(follow).toHaveBeenCalledWith({ id: `from ${who}` }, 'rec', expect.anything()));
  },
);

test.each([
  ['the shell', 'native', native('refused')],
  ['the page', 'web', web('refused')],
] as const)('an upload by %s that is refused after fifteen minutes keeps the reason, and isn’t repeated', async (_, type, payload) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const sending = sendRecording(type, payload, {});
  await vi.waitFor(() => expect(sent).toHaveProperty('refused'));
  await vi.advanceTimersByTimeAsync(900_000);
  // Once this settles the recording is in the queue, where the late refusal can be noted.
  await sending;
  // This body has the service's own form, so its message wins over the gateway text for 413.
  sent.refused!(413, '{"ok":false,"error":{"code":"TOO_LARGE","message":"录音太大"}}');
  await vi.waitFor(async () => expect((await summary()).items).toMatchObject([{ terminal: true, lastError: '录音太大' }]));
  sent = {};
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await scan('periodic')).toMatchObject({ skipped: 1 });
  expect(sent).toEqual({});
});

test('recordings that an earlier version has stored without an upload key are kept apart', async () => {
  for (const title of ['one', 'other']) await enqueue('web', { ...web(''), title }, { isUntried: true });
  const scanning = scan('boot');
  for (const title of ['one', 'other']) {
    // An empty key leaves the form without client_ref; get then returns null, which becomes the
    // property name null.
    await vi.waitFor(() => expect(sent).toHaveProperty('null'));
    const answer = sent.null!;
    // Both uploads use that same name, so the old function must go before the answer lets the next
    // one start.
    sent = {};
    answer(200, reply(`from ${title}`));
  }
  // Two successes mean that delivering the first didn't remove the other as the same recording.
  expect(await scanning).toMatchObject({ succeeded: 2 });
});
