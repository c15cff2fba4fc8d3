import { expect, test, vi } from 'vitest';
import { define, recordings, type Recording } from '../core';
import { reprocessRecord } from './record-row-actions';

define({ loadList: async () => undefined });

test.each<[string, Partial<Recording>, object]>([
  ['a corrected transcript is kept when only the minutes are missing', { metadata: { summary_failed: true } }, { summary_only: true }],
  ['a failed transcription is repeated', { metadata: { asr_failed: true, summary_failed: true } }, {}],
  ['a very short recording is reprocessed too', { transcript: '买牛奶。', metadata: { summary_failed: true } }, {}],
])('%s', async (name, given, expected) => {
  const record = { id: name, transcript: '这是亲手改过的转写文字。', ...given };
  recordings.put(record);
  const asked: unknown[] = [];
  window.fetch = async (address, init) => {
    if (init?.method === 'POST' && String(address).includes(encodeURIComponent(name))) asked.push(JSON.parse(init.body as string));
    return Response.json({ ok: true, data: init?.method === 'POST' ? { ...record, summary: '纪要', metadata: {} } : record });
  };
  await reprocessRecord(name);
  await vi.waitFor(() => expect(asked[0]).toEqual(expected));
});
