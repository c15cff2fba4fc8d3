/*
 * Checks when a failure appears as an alert, a toast or both, with `alert` replaced by a mock.
 */
import { expect, test, vi } from 'vitest';
import { App } from '../app';
import { alertUser } from './alert-user';

const toasted = () => document.getElementById('kx-toast')?.textContent;

test('a failure is shown as a toast while the page records, because an alert would halt it', () => {
  const alert = vi.spyOn(window, 'alert').mockImplementation(() => undefined);
  alertUser('one');
  App.recording = true;
  alertUser('two');
  App.recording = false;
  // The mock returns at once, so 'one' is toasted as well; 'two' then takes its place.
  expect([alert.mock.calls, toasted()]).toEqual([[['one']], 'two']);
  alert.mockRestore();
});

test('a failure whose alert the browser has suppressed is shown as a toast, one that the user has closed isn’t repeated', () => {
  const alert = vi.spyOn(window, 'alert').mockImplementation(() => undefined);
  alertUser('suppressed');
  alert.mockImplementation(() => {
    // Blocks for 200 ms as an open alert would, beyond the 50 ms that count as unseen.
    for (const closedAt = performance.now() + 200; performance.now() < closedAt;);
  });
  alertUser('closed');
  expect(toasted()).toBe('suppressed');
  alert.mockRestore();
});
