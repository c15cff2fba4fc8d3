import { define, publish } from './core';
import { fetchedAll, renewOlder } from './core/older';

// What scripts outside the bundle know from earlier pages. The code comes with the first call.

const names = {
  /** Tells what becomes of the recording that was just ended. */
  kxTxHero: fetchedAll(() => import('./recording/older/made-of-it'), 'enterTranscribing', 'enterReady', 'enterFailed', 'dismiss'),
  /** Recordings as cards, in any element. */
  KestrixV7: { version: '0.7.0', Stack: fetchedAll(() => import('./detail/older/card-stack'), 'mount', 'setRecords') },
  /** Opens a legal page in a window of its own. */
  kxOpenLegal: (kind: string) => void open(new URL(`legal/${kind === 'privacy' ? 'privacy' : 'terms'}?embed=1`, document.baseURI)),
  /** Writes on the recorder's small display. */
  ...fetchedAll(() => import('./core/older/pills'), '__kx_setOled'),
  /** Adds to cards of the assistant's work how far it is. */
  ...fetchedAll(() => import('./core/older/progress-bar'), '__kx_paintProgress'),
};

/** Each draws its surface anew, where that is displayed. */
const renewals = {
  _renderTranscript: () => renewOlder('kx-tx-lines'),
  _renderSummary: () => renewOlder('kx-minutes'),
  _renderSummaryList: () => renewOlder('kx-sum-list'),
  _homeRenderTodos: () => renewOlder('kx-home'),
  _homeRenderMemory: () => renewOlder('kx-home'),
  _homeRenderWow: () => renewOlder('dt36-hero'),
};

type OlderNames = typeof names;
type Renewals = typeof renewals;

declare global {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface Window extends OlderNames {}
}

declare module './core/app' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface AppOperations extends Renewals {}
}

export function publishOlderNames(): void {
  publish(names);
  define(renewals);
}
