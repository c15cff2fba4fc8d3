import { $, App, define, isNoSpeech, publish } from './core';
import { fetchedAll, renewOlder } from './core/older';
import { whenAvailable } from './shell';

// What scripts outside the bundle know from earlier pages. The code comes with the first call.

const names = {
  /** Tells what becomes of the recording that was just ended. */
  kxTxHero: fetchedAll(() => import('./recording/older/made-of-it'), 'enterTranscribing', 'enterReady', 'enterFailed', 'dismiss'),
  /** Recordings as cards, in any element. */
  KestrixV7: {
    version: '0.7.0',
    Stack: fetchedAll(() => import('./detail/older/card-stack'), 'mount', 'setRecords'),
    /** The graph of the user's last year, where it is displayed. */
    Graph: fetchedAll(() => import('./memory/older/memory-graph'), 'recall', 'searchRecords'),
  },
  /** Opens a legal page in a window of its own. */
  kxOpenLegal: (kind: string) => void open(new URL(`legal/${kind === 'privacy' ? 'privacy' : 'terms'}?embed=1`, document.baseURI)),
  /** Writes on the recorder's small display. */
  ...fetchedAll(() => import('./core/older/pills'), '__kx_setOled'),
  /** Adds to cards of the assistant's work how far it is. */
  ...fetchedAll(() => import('./core/older/progress-bar'), '__kx_paintProgress'),
};

const operations = {
  // Each draws its surface anew, where that is displayed.
  _renderTranscript: () => renewOlder('kx-tx-lines'),
  _renderSummary: () => renewOlder('kx-minutes'),
  _renderSummaryList: () => renewOlder('kx-sum-list'),
  _loadProjectsForRec: () => renewOlder('kx-short-list'),
  _homeRenderTodos: () => renewOlder('kx-home'),
  _homeRenderMemory: () => renewOlder('kx-home'),
  _homeRenderWow: () => renewOlder('dt36-hero'),
  _homeCheckUpdate: () => renewOlder('kx-home'),
  /** Has the assistant work on many recordings, and one step of its work. */
  ...fetchedAll(() => import('./assistant/older/operations'), '_streamCrossAction', '_openToolDetail'),
  _runGlobalSearch(words: string): void {
    App.openGlobalSearch();
    whenAvailable(() => $<HTMLInputElement>('#kx-gsearch-input') ?? undefined, (field) => {
      field.value = words;
      field.dispatchEvent(new InputEvent('input'));
    });
  },
};

const ofLibrary = {
  isNoSpeechRec: isNoSpeech,
  /** The list stands in its own place already: it is only brought up to date. */
  inline(host?: Element): boolean {
    if (host) void window.__kxReclib.refresh();
    return Boolean(host);
  },
};

type OlderNames = typeof names;
type Operations = typeof operations;

declare global {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface Window extends OlderNames {}
}

declare module './core/app' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface AppOperations extends Operations {}
}

export function publishOlderNames(): void {
  publish(names);
  define(operations);
  Object.assign(window.__kxReclib, ofLibrary);
}
