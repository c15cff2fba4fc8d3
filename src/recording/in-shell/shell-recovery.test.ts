import { expect, test, vi } from 'vitest';
import { define } from '../../core';
import { saveTokens } from '../../net/session/tokens';
import { recoverFromShell } from './shell-recovery';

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
