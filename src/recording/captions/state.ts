/** The text of the running recording. Other features read this one object, which is updated in place. */
export interface CaptionState {
  /** All finished sentences, joined without a separator. */
  finalText: string;
  /** The unfinished sentence; each new guess replaces the last one. */
  partialText: string;
  /** The same for the translation, which live interpretation writes. */
  transFinalText: string;
  transPartialText: string;
  /** Live interpretation is on: the translation is shown. */
  translating: boolean;
  /** The language of the translation. */
  target?: string;
  paused: boolean;
}

export const emptyCaptions = (): CaptionState => ({
  finalText: '',
  partialText: '',
  transFinalText: '',
  transPartialText: '',
  translating: false,
  paused: false,
});
