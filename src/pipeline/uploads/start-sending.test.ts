/*
 * Runs the real queue against a fake shell and a fake service, and checks which queued recordings
 * go once the service's list has them. The tests fill the queue, set `App.records` and emit
 * `records-changed` without an id, which makes `startSending` compare the two. Nothing awaits that
 * comparison, so its outcome is polled. The tests share one queue: items that one leaves there are
 * still stored in the next.
 */
import { expect, test, vi } from 'vitest';
import { App, emit } from '../../core';
import { signIn } from '../../net/user.fixture';
import { startSending } from './start-sending';
import { deleteQueued } from './delete-queued';
import { enqueue, summary } from './queued-uploads';

const deleted: string[] = [];
// Notes the last path segment of a DELETE, still percent-encoded, and grants it. Other requests
// get `ok: false`.
window.fetch = async (input, { method } = {}) => {
  if (method === 'DELETE') deleted.push(String(input).split('/').at(-1)!);
  return Response.json({ ok: method === 'DELETE', error: { code: 'NOT_FOUND' } });
};
App.loadList = async () => undefined;
startSending();

test('a queued recording that the service’s list has is deleted from the shell, and leaves the queue once the shell has none', async () => {
  const kept = new Set(['listed', 'stubborn', 'unsent']);
  window.KestroNative = {
    async discardRecording(id) {
      // `delete` returns false for an id that is gone, so discarding "listed" twice would reject
      // too.
      if (id === 'stubborn' || !kept.delete(id)) throw new Error('busy, or unknown');
    },
    listRecoverable: async () => ({ items: [...kept].map((id) => ({ id })) }),
  };
  // The shell has removed this one itself after its upload, whose answer was lost.
  for (const id of [...kept, 'removed']) await enqueue('native', { id, client_ref: `key of ${id}`, title: '', duration_sec: 60, dft: '' });
  App.records = ['listed', 'stubborn', 'removed'].map((id) => ({ id: `record of ${id}`, metadata: { client_ref: `key of ${id}` } }));
  emit('records-changed', {});
  const queued = async () => (await summary()).items.map(({ nativeId }) => nativeId);
  // "stubborn" has a record but stays, as the shell still lists it. "removed" goes, although a
  // discard of it would reject.
  await expect.poll(queued).toEqual(['stubborn', 'unsent']);
  expect([...kept]).toEqual(['stubborn', 'unsent']);
});

test('a queued recording that has arrived under another key is removed only if the shell’s list lacks it', async () => {
  for (const id of ['kept', 'deleted', 'lost']) await enqueue('native', { id, client_ref: `new key of ${id}`, title: '', duration_sec: 60, dft: '' });
  // The key differs from the queued one, so only `client_session_id`, the shell's id, ties a
  // record to its item. "lost" has no record at all.
  App.records = ['kept', 'deleted'].map((id) => ({ id: `record of ${id}`, metadata: { client_ref: 'old', client_session_id: id } }));
  const list = async () => ({ items: [{ id: 'kept' }] });
  // Only the last of these answers tells what the shell has.
  for (const answer of [() => undefined, () => ({ ok: false }), () => Promise.reject(new Error('busy')), list]) {
    // A fresh mock for each answer: the wait below then proves that this very event led to the
    // call, before the next answer replaces it.
    const listRecoverable = vi.fn(answer);
    window.KestroNative = { listRecoverable };
    emit('records-changed', {});
    await expect.poll(() => listRecoverable).toHaveBeenCalled();
  }
  const queued = async () => (await summary()).items.map(({ nativeId }) => nativeId);
  await expect.poll(queued).not.toContain('deleted');
  expect(await queued()).toEqual(expect.arrayContaining(['kept', 'lost']));
});

test('deleting the row of a recording that is listed already leaves the recording; one that is listed later is deleted', async () => {
  signIn();
  const recordOf = (key: string) => ({ id: `record of ${key}`, metadata: { client_ref: key } });
  for (const key of ['listed', 'late']) await enqueue('native', { id: key, client_ref: key, title: '', duration_sec: 60, dft: '' });
  App.records = [recordOf('listed')];
  // At this moment "listed" has a record and "late" has none yet.
  for (const { id } of (await summary()).items) await deleteQueued(id);
  App.records = [recordOf('late'), recordOf('listed')];
  emit('records-changed', {});
  // Comparing the whole array also proves that no DELETE was sent for "listed".
  await expect.poll(() => deleted).toEqual([encodeURIComponent('record of late')]);
});
