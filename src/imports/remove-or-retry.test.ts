/*
 * Checks that two overlapping retries of one failed transcription start the work once.
 */
import { service } from '../net/service.fixture';
import { expect, test } from 'vitest';
import { saveTokens } from '../net/session/tokens';
import { pending } from '../pipeline';
import { newPageTask } from './page-uploads';
import { retryImport } from './remove-or-retry';
import { addTask } from './task-list';

test('a second retry of an import, while the first one is still checked, is ignored: the old failure would be shown again', async () => {
  const failed = Response.json({ ok: true, data: { id: 'a', metadata: { asr_failed: true } } });
  // The repeated transcription never gets an answer, so only the second retry could change the
  // state again. A body can be read once, hence the clone.
  service.reset(({ url }) => (url.endsWith('reprocess') ? new Promise(() => undefined) : failed.clone()));
  saveTokens({ access: 'token' });
  const task = addTask({ ...newPageTask('会.wav'), recId: 'a', state: 'transcribe_failed' });
  void retryImport(task);
  await retryImport(task);
  expect([task.state, pending.has('a')]).toEqual(['transcribing', false]);
});
