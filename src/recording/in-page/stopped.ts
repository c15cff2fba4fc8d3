import { App, showError } from '../../core';
import type { RecordingSession } from '../session';
import { messageOf } from '../upload';
import { tellLost } from './lost-sound';
import type { PageCapture } from './page-capture';

/** The disk is asked so often for the part of a recording that it keeps. */
const AGAIN_MS = 10_000;

/** From the recorder's stop to the end of the upload. */
export async function sendPageRecording(session: RecordingSession, capture: PageCapture): Promise<void> {
  const [{ sound, missing }] = await Promise.all([wholeSound(capture), session.words]);
  tellLost(missing * session.seconds());
  await App._uploadAudio(sound, session.seconds(), session);
}

/** The newest seconds may only be in this page, so that it goes on asking for the others. */
async function wholeSound(capture: PageCapture): ReturnType<PageCapture['stop']> {
  for (let told = false; ; told = true) {
    try {
      return await capture.stop();
    } catch (error) {
      if (!told) showError('unknown', { detail: messageOf(error) });
      await new Promise((resolve) => setTimeout(resolve, AGAIN_MS));
    }
  }
}
