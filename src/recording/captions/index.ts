import { emit, fetchAhead, publish } from '../../core';
import type { Pcm } from '../../core/media';
import type { CaptionSession } from './session';
import type { CaptionOptions } from './source';
import { emptyCaptions } from './state';

declare module '../../core/events' {
  interface AppEvents {
    /** A recording has its captions, or is about to lose them. */
    'captions-started': void;
    'captions-stopping': void;
  }
}

const state = emptyCaptions();
let session: CaptionSession | null = null;
/** Counts the starts and stops: a start whose code comes after its recording has ended does nothing. */
let turn = 0;

/** The live captions of the running recording. Nothing here ever fails or delays a recording. */
export const captions = {
  /** Starts them for a new recording. Whatever an earlier one still waits for ends now. */
  async start(options: CaptionOptions = {}): Promise<void> {
    const own = ++turn;
    session?.close();
    session = null;
    Object.assign(state, emptyCaptions());
    const part = await fetchAhead(() => import('./session'));
    if (!part || own !== turn) return;
    session = new part.CaptionSession(state);
    const opening = session.open(options);
    emit('captions-started');
    await opening;
  },

  pause(): void {
    state.paused = true;
  },

  resume(): void {
    state.paused = false;
  },

  /** The microphone is free at once. Resolves with the recording's text when the last words are in, after 2.5 s at most. */
  async stop(): Promise<string> {
    turn++;
    emit('captions-stopping');
    return session?.finish() ?? '';
  },

  /** Hands on the recording's sound until the signal aborts: a second capture is refused by some phones. False when there is none. */
  listen: (onFrame: (frame: Pcm, sampleRate: number) => void, signal: AbortSignal): boolean => session?.listen(onFrame, signal) ?? false,

  /** Finished text and the sentence under way. */
  text: (): string => state.finalText + state.partialText,

  /** Offers text that another stream has recognised; taken only while the captions' own recogniser is silent. */
  acceptSourceFallback: (text: string, final: boolean): boolean => session?.accept(text, final) ?? false,

  /** Shows what live interpretation has written into the state. */
  repaint: (): void => session?.draw(),

  _state: state,
};

declare global {
  interface Window {
    kxStreamASR: typeof captions;
  }
}

export function installCaptions(): void {
  publish({ kxStreamASR: captions });
}
