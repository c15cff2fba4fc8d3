import { absoluteApi, FIRST_API, KestroAuth, loadItem, loadJson, saveItem, saveJson } from '../net';
import { isEmbedded } from '../shell';
import { publish } from './app';
import { redactDeep, redactText } from './redaction';

// What happened in the app, for the service's operators. Nothing waits for it and nothing fails because of it. Events
// are collected on the device and leave it only once the user has agreed to the privacy policy.

const LEVELS = ['debug', 'info', 'warn', 'error', 'crash'] as const;
export type TelemetryLevel = (typeof LEVELS)[number];

interface TelemetryEvent {
  event: string;
  level: TelemetryLevel;
  msg?: string;
  meta?: unknown;
  ts: number;
}

interface TelemetryBatch {
  device_id: string;
  build: string | null;
  events: TelemetryEvent[];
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
const DEVICE = 'kx_tel_device_id';
const HEARTBEAT = 'kx_tel_last_heartbeat';
const DELAY_MS = 5000;

/** Browsers refuse more than 64 KB in requests that outlive the page. */
const BATCH_BYTES = 60_000;

let timer = 0;
let sending = false;

/** Records what happened. Texts are redacted before they are kept. */
export function telemetry(event: string, level: TelemetryLevel = 'info', msg?: string, meta?: object): void {
  try {
    const entry: TelemetryEvent = {
      event: String(event || 'unknown').slice(0, 80),
      level: LEVELS.includes(level) ? level : 'info',
      msg: msg ? redactText(String(msg)).slice(0, 500) : undefined,
      meta: meta && typeof meta === 'object' ? redactDeep(meta) : undefined,
      ts: Date.now(),
    };
    saveJson(QUEUE, [...queued(), entry].slice(-QUEUE_LIMIT));
    if (level === 'error' || level === 'crash') void flush();
    else timer ||= window.setTimeout(() => void flush(), DELAY_MS);
  } catch {
    // an event that can't be kept is not worth a failure
  }
}

function queued(): TelemetryEvent[] {
  const stored = loadJson<TelemetryEvent[]>(QUEUE);
  return Array.isArray(stored) ? stored : [];
}

async function flush(): Promise<void> {
  clearTimeout(timer);
  timer = 0;
  if (sending || !KestroAuth.hasConsent()) return;
  sending = true;
  try {
    for (let events = fitting(queued()); events.length > 0; events = fitting(queued())) {
      const response = await fetch(FIRST_API.telemetry, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(batch(events)),
        // The browser counts all that may outlive the page together: of a long queue, only the end may.
        keepalive: events.length === queued().length && sizeOf(events) <= BATCH_BYTES,
      });
      if (!response.ok) return;
      // What was recorded meanwhile stands behind the events that were sent.
      if (!saveJson(QUEUE, queued().slice(events.length))) return;
    }
  } catch {
    // the events stay and go out with the next ones
  } finally {
    sending = false;
  }
}

/** The last chance before the page goes away. Events leave the queue only when the platform has taken them over. */
function handOver(): void {
  const all = queued();
  const events = fitting(all);
  if (events.length === 0 || !KestroAuth.hasConsent()) return;
  const body = new Blob([JSON.stringify(batch(events))], { type: 'application/json' });
  if (navigator.sendBeacon?.(absoluteApi(FIRST_API.telemetry), body)) saveJson(QUEUE, all.slice(events.length));
}

const sizeOf = (value: unknown) => new Blob([JSON.stringify(value)]).size;

/** The oldest events that fit into one request, and at least one. */
function fitting(events: TelemetryEvent[]): TelemetryEvent[] {
  let bytes = 0;
  const end = events.findIndex((event, index) => (bytes += sizeOf(event)) > BATCH_BYTES && index > 0);
  return end < 0 ? events : events.slice(0, end);
}

function batch(events: TelemetryEvent[]): TelemetryBatch {
  return { device_id: deviceId(), build: isEmbedded() ? buildLines().join('') : null, events };
}

/** The shell's version and the page's, as the operators know them. */
export const buildLines = () => [`APK v${window.AndroidNative?.versionSync?.() || '?'}`, 'H5 v0.7.0'] as const;

function deviceId(): string {
  const stored = loadItem(DEVICE);
  if (stored) return stored;
  const random = [...crypto.getRandomValues(new Uint8Array(8))].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  const id = `dev_${random}`;
  return saveItem(DEVICE, id) ? id : `dev_anon_${Math.floor(Date.now() / 86_400_000)}`;
}

const stackOf = (error: unknown) => (error instanceof Error ? error.stack?.slice(0, 1200) : undefined);

export function installTelemetry(): void {
  publish({ kxTelemetry: telemetry, __kxRedactString: redactText, __kxRedactDeep: redactDeep });
  addEventListener('error', ({ message, filename, lineno, colno, error }) =>
    telemetry('window_error', 'error', message || 'error', { filename, lineno, colno, stack: stackOf(error) }));
  addEventListener('unhandledrejection', ({ reason }) =>
    telemetry('unhandled_rejection', 'error', reason?.message ?? String(reason), { stack: stackOf(reason) }));
  addEventListener('pagehide', handOver);
}

/** The events of every start: not needed before the first screen stands. */
export function reportStart(): void {
  telemetry('page_load', 'info', undefined, {
    embed: isEmbedded(),
    apkVer: window.AndroidNative?.versionSync?.(),
    apkCode: window.AndroidNative?.versionCodeSync?.(),
    online: navigator.onLine,
    ua: navigator.userAgent.slice(0, 120),
    ref: document.referrer.slice(0, 120) || undefined,
  });
  const day = new Date().toISOString().slice(0, 10);
  if (loadItem(HEARTBEAT) === day) return;
  saveItem(HEARTBEAT, day);
  telemetry('heartbeat', 'info', undefined, { day });
}
