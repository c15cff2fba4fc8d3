import { activeView, App, classifyError, isTerminalError, showError, telemetry, toast, viewOf, type Recording } from '../core';
import { DRAFT_LENGTH, isOwn, isSafe, offlineQueue, reasonOf, recordingOwner, stopAfter, verdictOf, whereIs, type NativeUploadPayload, type SendOptions, type Unsent, type WebUploadPayload } from '../pipeline';
import type { RecordingSession } from './session';

// What the uploads of the page and of the shell have in common: what they send along, and what their user hears.

/** The created record; false when it failed (the user was told); undefined when there was nothing to send. */
export type UploadResult = Recording | false | undefined;

/** What belongs to the recording that was just stopped. An older recording has none of it. */
export type Origin = Pick<RecordingSession, 'clientRef' | 'owner' | 'marks' | 'draft' | 'language' | 'copy'>;

export const TITLE = '本机录音';

export const draftOf = (origin?: Pick<Origin, 'draft'>) => origin?.draft.trim().slice(0, DRAFT_LENGTH) ?? '';

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Sends a recording, shows what the service has made of it, and tells its user why it has to wait. */
export async function upload(type: 'web' | 'native', payload: WebUploadPayload | NativeUploadPayload, options: Omit<SendOptions, 'whenSafe'>): Promise<Recording | false> {
  let closeCard = () => {};
  const answer = await offlineQueue.send(type, payload, { ...options, whenSafe: () => closeCard() });
  if (!answer) return false;
  if ('kept' in answer) {
    // Somebody else may have signed in since.
    if (!recordingOwner() || isOwn(options.owner)) closeCard = tellUnsent(answer, payload.client_ref);
    return false;
  }
  // Whoever has signed out during the upload finds it in the list; the next person must not.
  if (isOwn(options.owner)) {
    App._freshRecId = answer.id;
    void makeOpen(answer.id);
  }
  return answer;
}

async function makeOpen(id: string): Promise<void> {
  await App.loadList({ silent: true }).catch(() => undefined);
  // Nobody's page is turned under the finger.
  if (!viewOf(activeView())?.reading) await App.setActive(id, { silent: true });
}

/** What it gives takes a card down that holds only as long as the recording isn't stored. */
function tellUnsent({ error, kept }: Unsent, clientRef: string): () => void {
  const named = classifyError(reasonOf(error), 'recording');
  // The recording exists: whatever permission the service speaks of, it isn't the microphone's.
  const kind = named === 'mic-blocked' ? 'unknown' : named;
  const stopped = stopAfter(verdictOf(error));
  const detail = messageOf(error).slice(0, 300);
  if (!isSafe(kept)) {
    const place = `录音还没有上传，${whereIs(kept, 'waiting')}。`;
    return stopped === 'terminal'
      ? showError('refused', { preserved: false, subOverride: `${place}服务没有接受它，请在录音库里导出原音。`, detail })
      : showError(kind, { preserved: false, subOverride: `${place}清理存储空间后会自动保存。`, primaryLabel: '重试', onPrimary: () => void offlineQueue.sendNow(clientRef), detail });
  }
  if (!stopped) {
    toast('网络不稳 · 原音已存本机，正在自动重传，好了会通知你');
    telemetry('rec_upload_requeued', 'info', detail.slice(0, 200));
  } else if (stopped === 'terminal') {
    showError(isTerminalError(kind) ? kind : 'refused', { detail });
  } else {
    showError('refused', { subOverride: '服务暂时没有接受它，原因写在录音库里。解决之后，在那里点「重试」就能上传。', detail });
  }
  return () => undefined;
}
