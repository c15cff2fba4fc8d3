import { emit } from '../core';
import { pending } from '../pipeline';
import { AFTERWARDS } from '../shell/keep-alive';
import { sendPageRecording } from './in-page/stopped';
import { NativeCapture } from './in-shell/native-capture';
import { sendNativeRecording } from './in-shell/stopped';
import type { RecordingSession } from './session';

/** Ends a recording in its recorder, and uploads it. Until then it has a row in the list, and the app is kept alive. */
export async function save(session: RecordingSession): Promise<void> {
  const { capture, owner } = session;
  const removePlaceholder = pending.placeholder({ nativeId: capture.nativeId, owner, kept: () => session.kept });
  session.hold(AFTERWARDS);
  try {
    await (capture instanceof NativeCapture ? sendNativeRecording(session) : sendPageRecording(session, capture));
  } finally {
    removePlaceholder();
    session.release();
    // A recording that wasn't sent has its own row from now on.
    emit('unsent-changed');
  }
}
