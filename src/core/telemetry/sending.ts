import { absoluteApi, API, KestroAuth, loadItem, saveItem } from '../../net';
import { android, isEmbedded } from '../../shell';
import { PAGE_VERSION } from '../version';
import { keepQueued, queued, telemetry, type TelemetryEvent } from './telemetry';

// Sends telemetry, only after the user has agreed to the privacy policy.

interface TelemetryBatch {
  device_id: string;
  build: string | null;
  events: TelemetryEvent[];
}

const DEVICE = 'kx_tel_device_id';
const HEARTBEAT = 'kx_tel_last_heartbeat';

/** Browsers limit `keepalive` requests to 64 KB. */
const BATCH_BYTES = 60_000;

let sending = false;

export async function sendTelemetry(): Promise<void> {
  if (sending || !KestroAuth.hasConsent()) return;
  sending = true;
  try {
    for (let events = fitting(queued()); events.length > 0; events = fitting(queued())) {
      const response = await fetch(API.telemetry, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(batch(events)),
        // The limit holds for all `keepalive` requests together, so only the last batch has it.
        keepalive: events.length === queued().length && sizeOf(events) <= BATCH_BYTES,
      });
      if (!response.ok) return;
      // Events recorded during the request are behind the sent ones.
      if (!keepQueued(queued().slice(events.length))) return;
    }
  } catch {
    // the events stay in the queue
  } finally {
    sending = false;
  }
}

/** Sends the queue with `sendBeacon` when the page is closed. Events stay in the queue if the browser refuses. */
function handOver(): void {
  const all = queued();
  const events = fitting(all);
  if (events.length === 0 || !KestroAuth.hasConsent()) return;
  const body = new Blob([JSON.stringify(batch(events))], { type: 'application/json' });
  if (navigator.sendBeacon?.(absoluteApi(API.telemetry), body)) keepQueued(all.slice(events.length));
}

const sizeOf = (value: unknown) => new Blob([JSON.stringify(value)]).size;

/** The oldest events that fit into one request; at least one. */
function fitting(events: TelemetryEvent[]): TelemetryEvent[] {
  let bytes = 0;
  const end = events.findIndex((event, index) => (bytes += sizeOf(event)) > BATCH_BYTES && index > 0);
  return end < 0 ? events : events.slice(0, end);
}

function batch(events: TelemetryEvent[]): TelemetryBatch {
  return { device_id: deviceId(), build: isEmbedded() ? buildLines().join('') : null, events };
}

/** Version texts of the shell and the page. */
export const buildLines = () => [`APK v${android.now('versionSync') || '?'}`, `H5 v${PAGE_VERSION}`] as const;

function deviceId(): string {
  const stored = loadItem(DEVICE);
  if (stored) return stored;
  const random = [...crypto.getRandomValues(new Uint8Array(8))].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  const id = `dev_${random}`;
  return saveItem(DEVICE, id) ? id : `dev_anon_${Math.floor(Date.now() / 86_400_000)}`;
}

/** Reports the start of the app. */
export function reportStart(): void {
  addEventListener('pagehide', handOver);
  telemetry('page_load', 'info', undefined, {
    embed: isEmbedded(),
    apkVer: android.now('versionSync'),
    apkCode: android.now('versionCodeSync'),
    online: navigator.onLine,
    ua: navigator.userAgent.slice(0, 120),
    ref: document.referrer.slice(0, 120) || undefined,
  });
  const day = new Date().toISOString().slice(0, 10);
  if (loadItem(HEARTBEAT) === day) return;
  saveItem(HEARTBEAT, day);
  telemetry('heartbeat', 'info', undefined, { day });
}
