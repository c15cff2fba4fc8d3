import { expect, test, vi } from 'vitest';
import { App } from '../app';
import { alertUser } from './alert-user';

test('a failure is shown as a toast while the page records, because an alert would halt it', () => {
  const alert = vi.spyOn(window, 'alert').mockImplementation(() => undefined);
  alertUser('one');
  App.recording = true;
  alertUser('two');
  App.recording = false;
  expect([alert.mock.calls, document.getElementById('kx-toast')?.textContent]).toEqual([[['one']], 'two']);
  alert.mockRestore();
});
