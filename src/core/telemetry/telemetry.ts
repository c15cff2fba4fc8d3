/*
 * Collects events in a stored queue and decides when it is sent. Errors and crashes ask for
 * sending at once, while other levels share one timer. The sender reads the queue through `queued`
 * and writes back the unsent rest through `keepQueued`, so the state they share is in storage, not
 * in memory. Uncaught errors and rejections take the same path once `installTelemetry` has run.
 */
import { loadJson, saveJson } from '../../net';
import { fetchAhead } from '../../net/fetch-ahead';
import { afterPaint } from '../moments/after-paint';
import { publish } from '../app';
import { redactDeep, redactText } from './redaction';

// Records events for the service's operators. Recording never throws and never delays anything. `sending.ts` sends the
// stored events.

const LEVELS = ['debug', 'info', 'warn', 'error', 'crash'] as const;
export type TelemetryLevel = (typeof LEVELS)[number];

export interface TelemetryEvent {
  event: string;
  level: TelemetryLevel;
  msg?: string;
  meta?: unknown;
  ts: number;
}

declare global {
  interface Window {
    kxTelemetry: typeof telemetry;
    __kxRedactString: typeof redactText;
    __kxRedactDeep: typeof redactDeep;
  }
}

const QUEUE = 'kx_tel_queue_v1';
const QUEUE_LIMIT = 500;
const DELAY_MS = 5000;

/**
 * Id of the pending timer, 0 if there is none.
 */
let timer = 0;

/** Records an event, with personal data removed. */
export function telemetry(event: string, level: TelemetryLevel = 'info', msg?: string, meta?: object): void {
  try {
    // Texts are redacted before they are cut: a phone number split at the limit would no longer
    // match its pattern.
    const entry: TelemetryEvent = {
      event: String(event || 'unknown').slice(0, 80),
      level: LEVELS.includes(level) ? level : 'info',
      msg: msg ? redactText(String(msg)).slice(0, 500) : undefined,
      meta: meta && typeof meta === 'object' ? redactDeep(meta) : undefined,
      ts: Date.now(),
    };
    keepQueued([...queued(), entry].slice(-QUEUE_LIMIT));
    // Only the first event of a burst starts the timer; later ones within the five seconds go out
    // with it.
    if (level === 'error' || level === 'crash') sendQueued();
    else timer ||= window.setTimeout(sendQueued, DELAY_MS);
  } catch {
    // events that can't be stored are dropped
  }
}

export function queued(): TelemetryEvent[] {
  // Anything but an array counts as an empty queue, and the next event replaces it.
  const stored = loadJson<TelemetryEvent[]>(QUEUE);
  return Array.isArray(stored) ? stored : [];
}

/**
 * False if the queue couldn't be stored. The sender then stops, or it would read and send the same
 * events again.
 */
export const keepQueued = (events: TelemetryEvent[]): boolean => saveJson(QUEUE, events);

function sendQueued(): void {
  clearTimeout(timer);
  // An old id left here would keep `||=` from ever starting another timer.
  timer = 0;
  // Imported after the first paint: some browsers never repeat an import that has failed once.
  void afterPaint().then(() => fetchAhead(() => import('./sending'))).then((sending) => sending?.sendTelemetry());
}

const stackOf = (error: unknown) => (error instanceof Error ? error.stack?.slice(0, 1200) : undefined);

export function installTelemetry(): void {
  publish({ kxTelemetry: telemetry, __kxRedactString: redactText, __kxRedactDeep: redactDeep });
  addEventListener('error', ({ message, filename, lineno, colno, error }) =>
    telemetry('window_error', 'error', message || 'error', { filename, lineno, colno, stack: stackOf(error) }));
  // A promise can be rejected with any value: a string is reported as it is, a missing reason as
  // "undefined".
  addEventListener('unhandledrejection', ({ reason }) =>
    telemetry('unhandled_rejection', 'error', reason?.message ?? String(reason), { stack: stackOf(reason) }));
}
