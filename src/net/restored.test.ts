/*
 * Sets `whenRestored` against a restore whose promise stays pending. The shell needs a
 * `getBackupBundle`, because without one the result is a promise that is already resolved.
 */
import { expect, test, vi } from 'vitest';
import { whenRestored } from './restored';

// As while its file doesn't come, or the shell doesn't answer.
vi.mock('./native-restore', () => ({ restoreFromNative: () => new Promise(() => undefined) }));

test('what can\'t be looked up holds up no request for good', async () => {
  window.Capacitor = { Plugins: { KestroNative: { getBackupBundle: async () => undefined } } };
  vi.useFakeTimers();
  const settled = vi.fn();
  void whenRestored().then(settled);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(settled).toHaveBeenCalled();
  vi.useRealTimers();
});
