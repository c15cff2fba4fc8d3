import { activeView, App, classifyError, isTerminalError, showError, telemetry, toast, viewOf, type Recording } from '../core';
import { loadTokens } from '../net';
import { DRAFT_LENGTH, isOwn, isSafe, messageOf, uploadError, recordingOwner, stopAfter, uploadQueue, verdictOf, whereIs } from '../pipeline';
import type { NativeUploadPayload, SendOptions, Unsent, WebUploadPayload } from '../pipeline';
import type { RecordingSession } from './session';

// Shared by the uploads of the page and of the shell: the data sent with the sound, and the messages to the user.

/** The created record; false after a failure that the user was told of; undefined when there was nothing to send. */
export type UploadResult = Recording | false | undefined;

/** The session's data for the upload. A recording that was recovered without its session has none. */
export type Origin = Pick<RecordingSession, 'clientRef' | 'owner' | 'marks' | 'liveText' | 'language' | 'copy'>;

export const TITLE = '本机录音';

/** The live text, in the length that the service takes. */
export const cutLiveText = (text = '') => text.trim().slice(0, DRAFT_LENGTH);

/** Uploads a recording and opens the created record, or tells the user why the upload has to wait. */
export async function upload(
  type: 'web' | 'native',
  payload: WebUploadPayload | NativeUploadPayload,
  options: Omit<SendOptions, 'whenSafe'>,
): Promise<Recording | false> {
  let closeCard = () => {};
  const answer = await uploadQueue.send(type, payload, { ...options, whenSafe: () => closeCard() });
  if (!answer) return false;
  if ('kept' in answer) {
    // Another user may have signed in since.
    if (!recordingOwner() || isOwn(options.owner)) closeCard = tellUnsent(answer, payload.client_ref);
    return false;
  }
  // A user who has signed out during the upload finds the record in the list; the next user must not see it.
  if (isOwn(options.owner)) {
    App._freshRecId = answer.id;
    void makeOpen(answer.id);
  }
  return answer;
}

async function makeOpen(id: string): Promise<void> {
  await App.loadList({ silent: true }).catch(() => undefined);
  // A record that is being read must not be replaced by another one.
  if (!viewOf(activeView())?.reading) await App.setActive(id, { silent: true });
}

/** Returns a function that closes the card about an unsaved recording, for the time when the disk has it. */
function tellUnsent({ error, kept }: Unsent, clientRef: string): () => void {
  const named = classifyError(uploadError(error), 'recording');
  // A "permission" error from the service can't mean the microphone: the recording exists.
  const kind = named === 'mic-blocked' ? 'unknown' : named;
  const stopped = stopAfter(verdictOf(error));
  const detail = messageOf(error).slice(0, 300);
  if (!isSafe(kept)) {
    const place = `录音还没有上传，${whereIs(kept, 'waiting')}。`;
    return stopped === 'terminal'
      ? showError('refused', { preserved: false, subOverride: `${place}服务没有接受它，请在录音库里导出原音。`, detail })
      : showError(kind, {
        preserved: false,
        subOverride: `${place}清理存储空间后会自动保存。`,
        primaryLabel: '重试',
        onPrimary: () => void uploadQueue.sendNow(clientRef),
        detail,
      });
  }
  if (!stopped) {
    toast(loadTokens().access ? '网络不稳 · 原音已存本机，正在自动重传，好了会通知你' : '原音已存本机 · 登录后自动上传');
    telemetry('rec_upload_requeued', 'info', detail.slice(0, 200));
  } else if (stopped === 'terminal') {
    showError(isTerminalError(kind) ? kind : 'refused', { detail });
  } else {
    showError('refused', { subOverride: '服务暂时没有接受它，原因写在录音库里。解决之后，在那里点「重试」就能上传。', detail });
  }
  return () => undefined;
}
