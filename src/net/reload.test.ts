/*
 * Checks that the end of the last hold doesn't run a waiting reload at once: it is tried again in
 * a later task, where a hold taken meanwhile makes it wait again.
 */
import { expect, test, vi } from 'vitest';
import { holdReload, whenReloadIsSafe } from './reload';

test('a waiting reload doesn’t slip in between two steps of one piece of work', async () => {
  const reload = vi.fn();
  const endRecording = holdReload('recording');
  whenReloadIsSafe(reload);
  await new Promise((resolve) => setTimeout(resolve, 5));
  endRecording();
  const endUpload = holdReload('upload');
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(reload).not.toHaveBeenCalled();
  endUpload();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});
