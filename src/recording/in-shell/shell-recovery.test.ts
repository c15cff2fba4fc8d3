/*
 * Tests how recordings kept by the shell reach App._uploadNative, which is replaced by a stub, as
 * are the shell's answers. The cases cover a change of user, a merge still under way, a merge that
 * hangs and a database that can't be opened. The recovery module keeps its state between tests,
 * such as the ids it has claimed, so each test uses a recording id of its own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { define } from '../../core';
import { signOut } from '../../net/session/auth';
import { saveTokens } from '../../net/session/tokens';
import { noteNative } from '../../pipeline';
import type { RecoverableSession } from '../../shell';
import { installRecovery } from '../recovery';
import { recoverByHand, recoverFromShell } from './shell-recovery';

afterEach(() => localStorage.removeItem('kx_native_recordings'));

test('a recording kept by the shell waits while another user is signed in, and is uploaded when its owner is back', async () => {
  // Only these two timer functions are faked; promises and the clock go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const signIn = (id: string) => saveTokens({ access: `token of ${id}`, user: { id, is_anonymous: false } });
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'owned', state: 'ready', durationSec: 60 }] }),
  };
  // The owner in the note matches the user id that signIn('owner') stores further down, not that
  // of 'another'.
  noteNative('owned', { clientRef: 'key', owner: 'owner' });
  const upload = vi.fn(async () => false as const);
  define({ _uploadNative: upload });
  signIn('another');
  installRecovery();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(upload).not.toHaveBeenCalled();
  signOut();
  signIn('owner');
  // 20 s is enough for one 15 s wait of recoverLater to run out under the new user.
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  await expect.poll(() => upload).toHaveBeenCalledOnce();
  signOut();
});

test('a recording that the shell is still saving when the user claims it is uploaded afterwards', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The list returns this same object, so changing its state later changes what the shell reports.
  const item: RecoverableSession = { id: 'long', state: 'finalizing', durationSec: 3600 };
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [item] }),
    recoverRecording: () => Promise.reject(new Error('busy')),
  };
  noteNative('long', { clientRef: 'key' });
  saveTokens({ access: 'token' });
  const upload = vi.fn(async () => false as const);
  define({ _uploadNative: upload });
  // The rejected merge makes recoverByHand return false and schedule another run through
  // recoverLater.
  expect(await recoverByHand(item)).toBe(false);
  item.state = 'ready';
  // This is exactly the wait of recoverLater. The run then finds the recording ready and uploads
  // it through claimReady, without asking for a merge again.
  await vi.advanceTimersByTimeAsync(15_000);
  vi.useRealTimers();
  await expect.poll(() => upload, { timeout: 5000 }).toHaveBeenCalledOnce();
});

test('a recording that the shell doesn’t finish in time is reported once, as late', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const recoverRecording = vi.fn(() => new Promise<never>(() => undefined));
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'hangs', state: 'interrupted', durationSec: 60 }] }),
    recoverRecording,
  };
  noteNative('hangs', { clientRef: 'key' });
  saveTokens({ access: 'token' });
  const reports: unknown[] = [];
  addEventListener('kx-native-recover-failed', (event) => reports.push((event as CustomEvent).detail));
  const recovering = recoverFromShell();
  // The time limit starts when the merge is requested, after the list and the status have been
  // read; moving the clock before that could miss it.
  await vi.waitFor(() => expect(recoverRecording).toHaveBeenCalled());
  // For 60 s of sound the limit is the minimum: 60 × 300 is 18,000 ms, less than 90,000.
  await vi.advanceTimersByTimeAsync(90_000);
  vi.useRealTimers();
  expect(await recovering).toBe(0);
  // withinDeadline and finishSession both wait with this limit, and either could report; a single
  // entry shows that one report is made.
  expect(reports).toEqual([{ id: 'hangs', message: 'FINALIZE_TIMEOUT', stage: 'deadline' }]);
});

test('recordings kept by the shell are uploaded after some tries, even when the page’s database never opens', async () => {
  vi.spyOn(IDBFactory.prototype, 'open').mockImplementation(() => {
    throw new DOMException('Internal error opening backing store', 'UnknownError');
  });
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'kept', state: 'ready', durationSec: 60, sizeBytes: 1_920_000 }] }),
  };
  noteNative('kept', { clientRef: 'key' });
  saveTokens({ access: 'token' });
  const sent: string[] = [];
  define({
    async _uploadNative(id) {
      sent.push(id);
      return false;
    },
  });
  // With the failure counter at 0, the first three runs give up on the queue error. The fourth
  // treats the queue as empty and uploads, which resets the counter, so the fifth gives up again.
  for (let start = 0; start < 5; start++) await recoverFromShell();
  // No polling is needed: claimReady calls the upload before its run resolves.
  expect(sent).toEqual(['kept']);
});
