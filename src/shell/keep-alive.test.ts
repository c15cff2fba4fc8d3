/*
 * Follows three overlapping holds through `shown`, where the fake shell writes its current notice.
 * `tell` reaches the shell before it returns, so each step can be checked without waiting.
 */
import { afterEach, expect, test } from 'vitest';
import { holdKeepAlive } from './keep-alive';

const { KestroNative } = window;
afterEach(() => void (window.KestroNative = KestroNative));

test('the shell’s notification of a recording replaces that of awaited minutes until the recording ends', () => {
  let shown = 'none';
  const show = (notice: string) => Promise.resolve((shown = notice));
  window.KestroNative = {
    startRecordingKeepAlive: () => show('recording'),
    updateRecordingKeepAlive: ({ title }) => show(title),
    stopRecordingKeepAlive: () => show('none'),
  };
  const endMinutes = holdKeepAlive({ title: 'minutes', text: '', ticking: false });
  expect(shown).toBe('minutes');
  const endRecording = holdKeepAlive();
  const endOthers = holdKeepAlive({ title: 'others', text: '', ticking: false });
  expect(shown).toBe('recording');
  // The recording's hold has no notice, and while it lasts the others' notices are not sent.
  endMinutes();
  expect(shown).toBe('recording');
  // With only "others" left, the service is started again, which shows "recording" for a moment,
  // and is then updated to "others".
  endRecording();
  expect(shown).toBe('others');
  endOthers();
  expect(shown).toBe('none');
});
