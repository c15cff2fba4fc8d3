import { expect, test, vi } from 'vitest';
import { define, recordings, type Recording } from '../core';
import { reprocessRecord } from './record-row-actions';

define({ loadList: async () => undefined });

test.each<[string, Recording['metadata'], object]>([
  ['corrected words are not heard anew for missing minutes', { summary_failed: true }, { summary_only: true }],
  ['what could not be heard is heard again', { asr_failed: true, summary_failed: true }, {}],
])('%s', async (name, metadata, expected) => {
  const record = { id: name, transcript: '这是亲手改过的转写文字。', metadata };
  recordings.put(record);
  const asked: unknown[] = [];
  window.fetch = async (_, init) => {
    if (init?.method === 'POST') asked.push(JSON.parse(init.body as string));
    return Response.json({ ok: true, data: init?.method === 'POST' ? { ...record, summary: '纪要', metadata: {} } : record });
  };
  await reprocessRecord(name);
  await vi.waitFor(() => expect(asked[0]).toEqual(expected));
});
