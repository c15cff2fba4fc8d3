import { expect, test } from 'vitest';
import { App, emit } from '../../core';
import { takeTurnsOnDisk } from '../../net/one-disk.fixture';
import { startSending } from './start-sending';
import { enqueue, summary } from './queued-uploads';

takeTurnsOnDisk();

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
  // Other tests share this queue.
  const queued = async () => (await summary()).items.map(({ nativeId }) => nativeId).filter((id) => /listed|stubborn|unsent/.test(id));
  await expect.poll(queued).toEqual(['stubborn', 'unsent']);
  expect([...kept]).toEqual(['stubborn', 'unsent']);
});
