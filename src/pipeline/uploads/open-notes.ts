import { ownCheck } from '../owner';
import { notes } from './native-recordings';
import type { ToSend } from './upload-store';

/** The id of the recording that was started last; "" when its page has ended it. */
export function unendedNative(): string {
  const [id, note] = Object.entries(notes()).at(-1) ?? [];
  return (!note?.hasEnded && id) || '';
}

/** The user's recordings that the service isn't known to have, as uploads. The shell may have sent them after their page had ended. */
export function openNotes(): Extract<ToSend, { type: 'native' }>[] {
  const isMine = ownCheck();
  return Object.entries(notes()).filter(([, { isDone, owner }]) => !isDone && isMine(owner)).map(([id, { clientRef, owner, liveText = '' }]) => ({
    id: 0,
    type: 'native',
    userId: owner,
    payload: { id, client_ref: clientRef, dft: liveText, title: '', duration_sec: 0 },
  }));
}
