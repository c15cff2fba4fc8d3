import { activeView, App, classifyError, isTerminalError, showError, telemetry, toast, viewOf, type Recording } from '../core';
import { DRAFT_LENGTH, isOwn, isSafe, keptOf, offlineQueue, pending, reasonOf, recordingOwner, stopAfter, verdictOf, whereIs, type EnqueueOptions, type NativeUploadPayload, type WebUploadPayload } from '../pipeline';
import type { RecordingSession } from './session';

// What the uploads of the page and of the shell have in common: what they send along, and what follows.

/** The created record; false when it failed (the user was told); undefined when there was nothing to send. */
export type UploadResult = Recording | false | undefined;

/** What belongs to the recording that was just stopped. An older recording has none of it. */
export type Origin = Pick<RecordingSession, 'clientRef' | 'owner' | 'marks' | 'draft' | 'language' | 'copy'>;

export const TITLE = '本机录音';

export const draftOf = (origin?: Pick<Origin, 'draft'>) => origin?.draft.trim().slice(0, DRAFT_LENGTH) ?? '';

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The service has the recording: from here on the pending queue follows it. */
export function accepted(record: Recording, owner: string | undefined, options: EnqueueOptions): void {
  // Whoever has signed out during the upload finds it in the list; the next person must not.
  if (!isOwn(owner)) return;
  pending.enqueue(record, 'rec', options);
  App._freshRecId = record.id;
  void makeOpen(record.id);
}

async function makeOpen(id: string): Promise<void> {
  await App.loadList({ silent: true }).catch(() => undefined);
  // Nobody's page is turned under the finger.
  if (!viewOf(activeView())?.reading) await App.setActive(id, { silent: true });
}

/** Hands a recording that wasn't uploaded to the offline queue, and tells the user. */
export async function uploadFailed(type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, error: unknown, { owner, copy }: Partial<Pick<Origin, 'owner' | 'copy'>>): Promise<void> {
  const named = classifyError(reasonOf(error), 'recording');
  // The recording exists: whatever permission the service speaks of, it isn't the microphone's.
  const kind = named === 'mic-blocked' ? 'unknown' : named;
  const stopped = stopAfter(verdictOf(error));
  const message = messageOf(error).slice(0, 300);
  let closeCard = () => {};
  const stored = await offlineQueue.enqueue(type, payload, {
    owner,
    copy,
    whenSafe: () => closeCard(),
    error: message,
    stopped,
  });
  // Somebody else has signed in since.
  if (recordingOwner() && !isOwn(owner)) return;
  const kept = keptOf(payload.duration_sec, stored || type === 'native' ? undefined : (copy?.savedSec() ?? 0));
  if (!isSafe(kept)) {
    const place = `录音还没有上传，${whereIs(kept, 'waiting')}。`;
    closeCard = stopped === 'terminal'
      ? showError('refused', { preserved: false, subOverride: `${place}服务没有接受它，请在录音库里导出原音。`, detail: message })
      : showError(kind, { preserved: false, subOverride: `${place}清理存储空间后会自动保存。`, primaryLabel: '重试', onPrimary: () => void offlineQueue.sendNow(payload.client_ref), detail: message });
  } else if (!stopped) {
    toast('网络不稳 · 原音已存本机，正在自动重传，好了会通知你');
    telemetry('rec_upload_requeued', 'info', message.slice(0, 200));
  } else if (stopped === 'terminal') {
    showError(isTerminalError(kind) ? kind : 'refused', { detail: message });
  } else {
    showError('refused', { subOverride: '服务暂时没有接受它，原因写在录音库里。解决之后，在那里点「重试」就能上传。', detail: message });
  }
}
