import { emit, fetchAhead, publish } from '../../core';
import type { Pcm } from '../../core/media';
import { currentRecording } from '../current';
import type { CaptionSession } from './session';
import type { CaptionOptions } from './source';
import { emptyCaptions } from './state';

declare module '../../core/events' {
  interface AppEvents {
    /** The captions of a recording have started, or are about to end. */
    'captions-started': void;
    'captions-stopping': void;
  }
}

const RETRY_MS = 5000;

const state = emptyCaptions();
let session: CaptionSession | null = null;
/** Grows with each start and stop: code that loads after its recording has ended must not open captions. */
let generation = 0;

/** The live captions of the running recording. Their faults never stop or delay a recording. */
export const captions = {
  /** Starts the captions of a new recording, and closes those of the one before. */
  async start(options: CaptionOptions = {}): Promise<void> {
    const started = ++generation;
    session?.close();
    session = null;
    // A recording that has outlived its page has a text already.
    Object.assign(state, emptyCaptions(), { finalText: currentRecording()?.liveText ?? '' });
    let part: typeof import('./session') | undefined;
    // Retries until the code is loaded: else a single failure would cost the whole recording its captions.
    while (!(part = await fetchAhead(() => import('./session'))) && started === generation)
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    if (!part || started !== generation) return;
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

  /** Frees the microphone at once. Resolves with the recording's text when the last sentence is in, after 2.5 s at most. */
  async stop(): Promise<string> {
    generation++;
    emit('captions-stopping');
    return session?.finish() ?? captions.text();
  },

  /**
   * Passes the recording's sound to `onFrame` until the signal aborts: some phones refuse a second capture. False when the
   * captions have no sound.
   */
  listen: (onFrame: (frame: Pcm, sampleRate: number) => void, signal: AbortSignal): boolean =>
    session?.listen(onFrame, signal) ?? false,

  /** Finished text and the unfinished sentence. */
  text: (): string => state.finalText + state.partialText,

  /** Offers text that another stream has recognised. It is taken only while the captions' own recogniser is silent. */
  acceptSourceFallback: (text: string, final: boolean): boolean => session?.accept(text, final) ?? false,

  /** Shows the translation that live interpretation has written into the state. */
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
