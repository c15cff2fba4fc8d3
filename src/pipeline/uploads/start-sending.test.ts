import { expect, test } from 'vitest';
import { App, emit } from '../../core';
import { startSending } from './start-sending';
import { enqueue, summary } from './queued-uploads';

window.fetch = async () => Response.json({ ok: false, error: { code: 'NOT_FOUND' } });

test('a queued recording that the service’s list has is deleted from the queue and the shell', async () => {
  const kept = new Set(['listed', 'stubborn', 'unsent']);
  window.KestroNative = {
    async discardRecording(id) {
      if (id === 'stubborn') throw new Error('busy');
      kept.delete(id);
    },
  };
  for (const id of kept) await enqueue('native', { id, client_ref: `key of ${id}`, title: '', duration_sec: 60, dft: '' });
  startSending();
  App.records = ['listed', 'stubborn'].map((id) => ({ id: `record of ${id}`, metadata: { client_ref: `key of ${id}` } }));
  emit('records-changed', {});
  const queued = async () => (await summary()).items.map(({ nativeId }) => nativeId);
  await expect.poll(queued).toEqual(['stubborn', 'unsent']);
  expect([...kept]).toEqual(['stubborn', 'unsent']);
});
