import { activeView, App, classifyError, isTerminalError, showError, telemetry, type ErrorKind, type Recording } from '../core';
import { DRAFT_LENGTH, offlineQueue, pending, recordingOwner, type EnqueueOptions, type NativeUploadPayload, type WebUploadPayload } from '../pipeline';
import type { RecordingSession } from './session';

// What the uploads of the page and of the shell have in common: what they send along, and what follows.

/** The created record; false when it failed (the user was told); undefined when there was nothing to send. */
export type UploadResult = Recording | false | undefined;

/** What belongs to the recording that was just stopped. An older recording has none of it. */
export type Origin = Pick<RecordingSession, 'clientRef' | 'owner' | 'marks' | 'draft' | 'language' | 'forgetSound'>;

export const TITLE = '本机录音';

export const draftOf = (origin?: Pick<Origin, 'draft'>) => origin?.draft.trim().slice(0, DRAFT_LENGTH) ?? '';

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Another account may be signed in by now, here or in another tab. Only the offline queue waits for its owner. */
export function refuseOthers(origin?: Pick<Origin, 'owner'>): void {
  if (origin?.owner && origin.owner !== recordingOwner()) throw new Error('aborted: another account is signed in');
}

/** Views in which somebody may be reading a recording. */
const READING = ['summary', 'confirm', 'agent', 'transcript'];

/** The service has the recording: from here on the pending queue follows it. */
export function accepted(record: Recording, options: EnqueueOptions): void {
  pending.enqueue(record, 'rec', options);
  App._freshRecId = record.id;
  void refresh(record.id);
}

async function refresh(id: string): Promise<void> {
  await App.loadList({ silent: true }).catch(() => undefined);
  // Nobody's page is turned under the finger.
  if (!READING.includes(activeView() ?? '')) await App.setActive(id, { silent: true });
}

/** Failures that the background mends. What exists only in this page is also sent again when nobody knows why it failed. */
const SENT_AGAIN: { [type in 'web' | 'native']: ErrorKind[] } = {
  web: ['network', 'throttled', 'unknown'],
  native: ['network', 'throttled'],
};

/** Hands a recording that wasn't uploaded to the offline queue, and tells the user. False when it couldn't be stored. */
export async function uploadFailed(type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, error: unknown, owner?: string): Promise<boolean> {
  const message = messageOf(error);
  const kind = classifyError(message, 'recording');
  const mendable = SENT_AGAIN[type].includes(kind);
  const stopped = isTerminalError(kind) ? 'terminal' : 'stopped';
  const kept = await offlineQueue.enqueue(type, payload, message, mendable ? undefined : stopped, owner);
  if (kept && mendable) {
    App._toast('网络不稳 · 原音已存本机，正在自动重传，好了会通知你');
    telemetry('rec_upload_requeued', 'info', message.slice(0, 200));
  } else if (kept || type === 'native') {
    showError(kind, { detail: message.slice(0, 300) });
  }
  return kept;
}
