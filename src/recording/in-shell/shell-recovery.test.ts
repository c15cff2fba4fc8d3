import { expect, test, vi } from 'vitest';
import { define } from '../../core';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { signOut } from '../../net/session/auth';
import { saveTokens } from '../../net/session/tokens';
import { noteNative } from '../../pipeline';
import { installRecovery } from '../recovery';
import { recoverFromShell } from './shell-recovery';

takeTurnsOnDisk();

test('what the shell has kept of somebody waits while another person is signed in, and is sent once they are back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const signIn = (id: string) => saveTokens({ access: `token of ${id}`, user: { id, is_anonymous: false } });
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'hers', state: 'ready', durationSec: 60 }] }),
  };
  noteNative('hers', { clientRef: 'key', owner: 'she' });
  const upload = vi.fn(async () => false as const);
  define({ _uploadNative: upload });
  signIn('he');
  installRecovery();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(upload).not.toHaveBeenCalled();
  signOut();
  signIn('she');
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  await expect.poll(() => upload).toHaveBeenCalledOnce();
  signOut();
  // The next test is about an earlier version's.
  localStorage.removeItem('kx_native_recordings');
});

test('what the shell has kept is sent after a while though the page’s own store is broken for good', async () => {
  vi.spyOn(IDBFactory.prototype, 'open').mockImplementation(() => {
    throw new DOMException('Internal error opening backing store', 'UnknownError');
  });
  window.KestroNative = {
    getRecordingStatus: async () => ({ recording: false, paused: false }),
    listRecoverable: async () => ({ items: [{ id: 'kept', state: 'ready', durationSec: 60, sizeBytes: 1_920_000 }] }),
  };
  saveTokens({ access: 'token' });
  const sent: string[] = [];
  define({
    async _uploadNative(id) {
      sent.push(id);
      return false;
    },
  });
  for (let start = 0; start < 5; start++) await recoverFromShell();
  expect(sent).toEqual(['kept']);
});
