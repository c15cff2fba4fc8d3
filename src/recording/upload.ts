import { activeView, App, type Record } from '../core';
import type { ApiEnvelope } from '../net';
import { pending, type EnqueueOptions } from '../pipeline';
import type { RecordingSession } from './session';

// What the uploads of the page and of the shell have in common.

/** The created record; false when it failed (it is kept and the user was told); undefined when there was nothing to send. */
export type UploadResult = Record | false | undefined;

/** What belongs to the recording that was just stopped. An older recording has none of it. */
export type Origin = Pick<RecordingSession, 'clientRef' | 'marks' | 'draft' | 'language' | 'unsent'>;

export const TITLE = '本机录音';
const MAX_DRAFT = 20_000;

export const draftOf = (origin?: Origin) => origin?.draft.trim().slice(0, MAX_DRAFT) ?? '';

export function createdRecord(reply: ApiEnvelope<Record>, otherwise: string): Record {
  if (!reply.ok || !reply.data?.id) throw new Error(reply.error?.message || otherwise);
  return reply.data;
}

/** Views in which somebody may be reading a recording. */
const READING = ['summary', 'confirm', 'agent', 'transcript'];

/** The service has the recording: from here on the pending queue follows it. */
export function accepted(record: Record, options: EnqueueOptions): void {
  pending.enqueue(record, 'rec', options);
  App._freshRecId = record.id;
  void refresh(record.id);
}

async function refresh(id: string): Promise<void> {
  await App.loadList({ silent: true }).catch(() => undefined);
  // Nobody's page is turned under the finger.
  if (!READING.includes(activeView() ?? '')) await App.setActive(id, { silent: true });
}
