import type { Recording } from './records';

/** State shared by features. State of one recording belongs to its `RecordingSession`. */
export interface AppState {
  /** The service's last list, in its order, without archived translations. */
  records: Recording[];
  /** True when the service holds no recordings beyond `records`. */
  recordsComplete: boolean;
  /** The record being opened or shown. */
  activeId: string | null;
  /** The last record received for the open id. */
  activeRecord: Recording | null;
  /** True while a capture runs, paused or not. */
  recording: boolean;
  summaryMode: 'list' | 'detail';
  _recTotal: number | null;
}

/**
 * The published operations. Each feature declares its own beside their code:
 * `declare module '../core/app' { interface AppOperations { loadThing(): Promise<void> } }`
 */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by declaration merging
export interface AppOperations {}

const state: AppState = {
  records: [],
  recordsComplete: false,
  activeId: null,
  activeRecord: null,
  recording: false,
  summaryMode: 'list',
  _recTotal: null,
};

/** The application object. Callers use `App.x()`, so that they get an operation that was replaced. */
export const App = state as AppState & AppOperations;

/** Adds a feature's operations. */
export function define(operations: Partial<AppOperations>): void {
  Object.assign(App, operations);
  for (const name of Object.keys(operations)) {
    for (const resume of waiting.get(name) ?? []) resume();
    waiting.delete(name);
  }
}

const waiting = new Map<string, (() => void)[]>();

/** Waits for an operation of a feature that isn't loaded yet. */
export function whenDefined(name: keyof AppOperations): Promise<void> {
  if (name in App) return Promise.resolve();
  return new Promise((resolve) => waiting.set(name, [...(waiting.get(name) ?? []), resolve]));
}

/** Sets global names for the shell, for scripts outside the bundle and for tests. Inside the bundle, import. */
export function publish<Name extends keyof Window>(names: Pick<Window, Name>): void {
  Object.assign(window, names);
}

declare global {
  interface Window {
    __kx_app: typeof App;
  }
}

publish({ __kx_app: App });
