/*
 * Plays a shell that first refuses to end a recording and later agrees, and asks after each
 * attempt whether a stray recording is still found.
 */
import { afterEach, expect, test } from 'vitest';
import { NativeCapture } from './native-capture';
import { RecordingSession } from './session';
import { finishUnended, sendNativeRecording, strayLength } from './stopped';

/**
 * The test replaces this global, so the original value is put back afterwards.
 */
const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));

test('a recording whose end was refused runs on only until it has been ended after all', async () => {
  let recording = true;
  let refuses = true;
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    async stopRecording() {
      // Thrown before `recording` changes, so the status below goes on reporting a running
      // recorder.
      if (refuses) throw new Error('busy');
      recording = false;
      return { id: 'one', durationSec: 60 };
    },
    getRecordingStatus: async () => ({ recording, paused: false }),
    listRecoverable: async () => ({ items: [] }),
  };
  // The refusal must not reject this call, or the test would fail here.
  await sendNativeRecording(new RecordingSession(await NativeCapture.open(), 'ref'), Promise.resolve());
  expect(await strayLength()).not.toBeNull();
  refuses = false;
  await finishUnended('one');
  expect(await strayLength()).toBeNull();
});
