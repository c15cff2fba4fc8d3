/*
 * Runs a whole recording against a fake shell whose notification calls write into `shown`. That
 * variable therefore holds what the user would read at each moment.
 */
import { html, render } from 'lit-html';
import { expect, test, vi } from 'vitest';
import { define } from '../core';
import { finishRecording, startNative } from './recording';

test('the shell’s notification stops showing a recording when it ends, not after its upload', async () => {
  let shown = 'none';
  const show = async (notice: string) => void (shown = notice);
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    // Never resolves, so the recording stays in its saving stage for the rest of the test.
    stopRecording: () => new Promise(() => undefined),
    startRecordingKeepAlive: () => show('recording'),
    updateRecordingKeepAlive: ({ title }) => show(title),
    stopRecordingKeepAlive: () => show('none'),
  };
  render(html`<section class="phone-view" data-proto-state="transcript"></section>`, document.body);
  define({ _switchTo: vi.fn(), _setRecBtn: vi.fn(), _newClientRef: () => 'ref' });
  await startNative();
  expect(shown).toBe('recording');
  // Not awaited, as it would never finish. `save` takes the new hold before the first wait, so the
  // title can be checked at once.
  void finishRecording();
  expect(shown).toBe('正在整理');
});
