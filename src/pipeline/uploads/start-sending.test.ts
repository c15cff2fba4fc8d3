import { expect, test } from 'vitest';
import { App, emit } from '../../core';
import { startSending } from './start-sending';
import { enqueue, summary } from './queued-uploads';

window.fetch = async () => Response.json({ ok: false, error: { code: 'NOT_FOUND' } });

test('a queued recording that the service’s list has is deleted from the shell, and leaves the queue once the shell has none', async () => {
  const kept = new Set(['listed', 'stubborn', 'unsent']);
  window.KestroNative = {
    async discardRecording(id) {
      if (id === 'stubborn' || !kept.delete(id)) throw new Error('busy, or unknown');
    },
    listRecoverable: async () => ({ items: [...kept].map((id) => ({ id })) }),
  };
  // The shell has removed this one itself after its upload, whose answer was lost.
  for (const id of [...kept, 'removed']) await enqueue('native', { id, client_ref: `key of ${id}`, title: '', duration_sec: 60, dft: '' });
  startSending();
  App.records = ['listed', 'stubborn', 'removed'].map((id) => ({ id: `record of ${id}`, metadata: { client_ref: `key of ${id}` } }));
  emit('records-changed', {});
  const queued = async () => (await summary()).items.map(({ nativeId }) => nativeId);
  await expect.poll(queued).toEqual(['stubborn', 'unsent']);
  expect([...kept]).toEqual(['stubborn', 'unsent']);
});
