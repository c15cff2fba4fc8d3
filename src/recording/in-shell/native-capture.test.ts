import { afterEach, expect, test } from 'vitest';
import { noteNative } from '../../pipeline';
import { NativeCapture } from './native-capture';

const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));

test('a recording that runs although its start has failed isn’t mistaken for an older, interrupted one', async () => {
  noteNative('older', { clientRef: 'older' });
  window.KestroNative = {
    startRecording: () => Promise.reject(new Error('bridge error')),
    getRecordingStatus: async () => ({ recording: true, paused: false, session: { durationSec: 0.2 } }),
    listRecoverable: async () => ({ items: [{ id: 'older', state: 'recording' }, { id: 'new', state: 'recording' }] }),
  };
  expect((await NativeCapture.open()).nativeId).toBe('new');
});
