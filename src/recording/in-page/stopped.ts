import { App, showError } from '../../core';
import { messageOf } from '../../pipeline';
import type { RecordingSession } from '../session';
import { warnOfLostSound } from './lost-sound';
import type { PageCapture } from './page-capture';

const RETRY_MS = 10_000;

/** From the recorder's stop to the end of the upload. */
export async function sendPageRecording(session: RecordingSession, capture: PageCapture): Promise<void> {
  const [{ sound, missing }] = await Promise.all([wholeSound(capture), session.captionsEnded]);
  warnOfLostSound(missing * session.seconds());
  await App._uploadAudio(sound, session.seconds(), session);
}

/** Retries until the disk gives its part: the newest seconds may exist only in this page's memory. */
async function wholeSound(capture: PageCapture): ReturnType<PageCapture['stop']> {
  for (let hasWarned = false; ; hasWarned = true) {
    try {
      return await capture.stop();
    } catch (error) {
      if (!hasWarned) showError('unknown', { detail: messageOf(error) });
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    }
  }
}
