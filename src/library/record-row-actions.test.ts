import { expect, test, vi } from 'vitest';
import { define, recordings, type Recording } from '../core';
import { pending } from '../pipeline';
import { reprocessRecord } from './record-row-actions';

define({ loadList: async () => undefined });

/** Has the page retry a recording that the service describes as `now`. Resolves to the bodies of the requests to process it again. */
async function retried(known: Recording, now = known, isOverdue = false): Promise<unknown[]> {
  recordings.put(known);
  const asked: unknown[] = [];
  window.fetch = async (address, init) => {
    if (init?.method === 'POST' && String(address).includes(encodeURIComponent(known.id))) asked.push(JSON.parse(init.body as string));
    return Response.json({ ok: true, data: init?.method === 'POST' ? { ...now, summary: '纪要', metadata: {} } : now });
  };
  if (isOverdue) {
    pending.enqueue(known);
    pending.get(known.id)!.expiredAt = 1;
  }
  await reprocessRecord(known.id);
  return asked;
}

test.each<[string, Partial<Recording>, object, isOverdue?: boolean]>([
  ['a corrected transcript is kept when only the minutes are missing', { metadata: { summary_failed: true } }, { summary_only: true }],
  ['a failed transcription is repeated', { metadata: { asr_failed: true, summary_failed: true } }, {}],
  ['so is one that the service still calls unfinished', { transcript: '', metadata: { asr_failed: true }, enrichment_status: 'processing' }, {}],
  ['a very short recording is reprocessed too', { transcript: '买牛奶。', metadata: { summary_failed: true } }, {}],
  ['minutes that are hours late are requested alone', { enrichment_status: 'processing' }, { summary_only: true }, true],
  ['without a transcript, everything is made', { transcript: '', enrichment_status: 'processing' }, {}, true],
])('%s', async (name, given, expected, isOverdue) => {
  const record = { id: name, transcript: '这是亲手改过的转写文字。', ...given };
  const asked = await retried(record, record, isOverdue);
  await vi.waitFor(() => expect(asked[0]).toEqual(expected));
});

test.each<[string, Partial<Recording>, Partial<Recording>]>([
  ['transcribed and corrected', { metadata: { asr_failed: true } }, { transcript: '在别处改过。', summary: '纪要' }],
  ['given its missing minutes', { transcript: '文字', metadata: { pipeline_failed: true } }, { transcript: '在别处改过。', summary: '纪要' }],
  ['retried', { metadata: { asr_failed: true } }, { metadata: { asr_failed: true, asr_pending: true } }],
])('a recording that another device has %s is only followed', async (id, known, now) => {
  expect(await retried({ id, ...known }, { id, ...now })).toEqual([]);
});
