import { $, App, define, isNoSpeech, publish } from './core';
import { fetchedAll, redrawLegacy } from './core/legacy';
import { PAGE_VERSION } from './core/version';
import { whenAvailable } from './shell';

// Global names and operations that outside scripts know from earlier pages. Their modules are imported on the first call.

const names = {
  /** Shows the progress of the recording that has just ended. */
  kxTxHero: fetchedAll(() => import('./recording/legacy/processing-card'), 'enterTranscribing', 'enterReady', 'enterFailed', 'dismiss'),
  /** Shows recordings as cards in any element. */
  KestrixV7: {
    version: PAGE_VERSION,
    Stack: fetchedAll(() => import('./detail/legacy/card-stack'), 'mount', 'setRecords'),
    /** The graph of the user's last year, where it is displayed. */
    Graph: fetchedAll(() => import('./memory/legacy/memory-graph'), 'recall', 'searchRecords'),
  },
  /** Opens a legal page in a new window. */
  kxOpenLegal: (kind: string) => void open(new URL(`legal/${kind === 'privacy' ? 'privacy' : 'terms'}?embed=1`, document.baseURI)),
  /** Shows a text on the drawn recorder's display. */
  ...fetchedAll(() => import('./core/legacy/pills'), '__kx_setOled'),
  /** Adds progress bars to the cards of runs. */
  ...fetchedAll(() => import('./core/legacy/progress-bar'), '__kx_paintProgress'),
};

const operations = {
  // Each redraws a surface, if it is displayed.
  _renderTranscript: () => redrawLegacy('kx-tx-lines'),
  _renderSummary: () => redrawLegacy('kx-minutes'),
  _renderSummaryList: () => redrawLegacy('kx-sum-list'),
  _loadProjectsForRec: () => redrawLegacy('kx-short-list'),
  _homeRenderTodos: () => redrawLegacy('kx-home'),
  _homeRenderMemory: () => redrawLegacy('kx-home'),
  _homeRenderWow: () => redrawLegacy('dt36-hero'),
  _homeCheckUpdate: () => redrawLegacy('kx-home'),
  /** Starts a run over several recordings, and shows one of its steps. */
  ...fetchedAll(() => import('./assistant/legacy/operations'), '_streamCrossAction', '_openToolDetail'),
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
  /** Refreshes the list, which has its own place now. */
  inline(host?: Element): boolean {
    if (host) void window.__kxReclib.refresh();
    return Boolean(host);
  },
};

type LegacyNames = typeof names;
type Operations = typeof operations;

declare global {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface Window extends LegacyNames {}
}

declare module './core/app' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface AppOperations extends Operations {}
}

export function publishLegacyNames(): void {
  publish(names);
  define(operations);
  Object.assign(window.__kxReclib, ofLibrary);
}
