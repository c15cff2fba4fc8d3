import { publish, type Recording } from './core';

// What scripts outside the bundle know from earlier pages. The code comes with the first call.

const hero = () => import('./recording/older/made-of-it');
const stack = () => import('./detail/older/card-stack');

const names = {
  /** Tells what becomes of the recording that was just ended. */
  kxTxHero: {
    enterTranscribing: async () => (await hero()).enterTranscribing(),
    enterReady: async (record?: Recording) => (await hero()).enterReady(record),
    enterFailed: async (why?: string) => (await hero()).enterFailed(why),
    dismiss: async () => (await hero()).dismiss(),
  },
  /** Recordings as cards, in any element. */
  KestrixV7: {
    version: '0.7.0',
    Stack: {
      mount: async (host: HTMLElement) => (await stack()).mount(host),
      setRecords: async (records: Recording[]) => (await stack()).setRecords(records),
    },
  },
  /** Opens a legal page in a window of its own. */
  kxOpenLegal: (kind: string) => void open(new URL(`legal/${kind === 'privacy' ? 'privacy' : 'terms'}?embed=1`, document.baseURI)),
  /** Writes on the recorder's small display. */
  __kx_setOled: async (_band: Element, text: string) => (await import('./core/older/pills')).setOled(text),
  /** Adds to cards of the assistant's work how far it is. */
  __kx_paintProgress: async (root?: ParentNode) => (await import('./core/older/progress-bar')).paintProgress(root),
};

type OlderNames = typeof names;

declare global {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type -- it takes all of the names above
  interface Window extends OlderNames {}
}

export const publishOlderNames = () => publish(names);
