import { afterEach, expect, test } from 'vitest';
import { noteNative } from '../../pipeline';
import { NativeCapture } from './native-capture';

const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));

test('a recording whose start was answered with an error is not taken for an older one that was interrupted', async () => {
  noteNative('older', { clientRef: 'older' });
  window.KestroNative = {
    startRecording: () => Promise.reject(new Error('bridge error')),
    getRecordingStatus: async () => ({ recording: true, paused: false, session: { durationSec: 0.2 } }),
    listRecoverable: async () => ({ items: [{ id: 'older', state: 'recording' }, { id: 'new', state: 'recording' }] }),
  };
  expect((await NativeCapture.open()).nativeId).toBe('new');
});
