/*
 * Runs NativeCapture against a stubbed window.KestroNative. One case finds the id of a recording
 * whose start was rejected, through the status and the list; the other opens a recording and
 * discards it, once for each command that can end it.
 */
import { afterEach, expect, test } from 'vitest';
import { noteNative, openNotes } from '../../pipeline';
import { NativeCapture } from './native-capture';

const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));

test('a recording that runs although its start has failed isn’t mistaken for an older, interrupted one', async () => {
  // This note rules the recording out: newestRunning drops listed ones that have a note, which
  // leaves 'new'.
  noteNative('older', { clientRef: 'older' });
  window.KestroNative = {
    startRecording: () => Promise.reject(new Error('bridge error')),
    // 0.2 s is less than the time since the request plus one second, so open() takes the running
    // recording for its own instead of rethrowing.
    getRecordingStatus: async () => ({ recording: true, paused: false, session: { durationSec: 0.2 } }),
    listRecoverable: async () => ({ items: [{ id: 'older', state: 'recording' }, { id: 'new', state: 'recording' }] }),
  };
  expect((await NativeCapture.open()).nativeId).toBe('new');
});

test.each(['cancelRecording', 'stopRecording'] as const)('a cancelled recording is deleted, and nothing waits for it: %s', async (operation) => {
  const kept = new Set(['dropped']);
  noteNative('dropped', { clientRef: 'dropped' });
  window.KestroNative = {
    startRecording: async () => ({ id: 'dropped' }),
    [operation]: async () => operation === 'cancelRecording' && kept.clear(),
    async discardRecording(id) {
      // After cancelRecording the set is already empty, so a further delete rejects; discard() has
      // to resolve all the same.
      if (!kept.delete(id)) throw new Error('unknown');
    },
    listRecoverable: async () => ({ items: [...kept].map((id) => ({ id, state: 'ready' })) }),
  };
  await (await NativeCapture.open()).discard();
  expect([...kept]).toEqual([]);
  expect(openNotes().map(({ payload }) => payload.id)).not.toContain('dropped');
});
