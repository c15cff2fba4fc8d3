/** The text of the recording under way, read live by others. One object for the page's life, updated in place. */
export interface CaptionState {
  /** All finished sentences, with nothing between them. */
  finalText: string;
  /** The sentence being spoken; each new guess takes the place of the one before. */
  partialText: string;
  /** The same for the translation line, which live interpretation writes. */
  transFinalText: string;
  transPartialText: string;
  /** Live interpretation is on: the translation line is shown. */
  translating: boolean;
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
