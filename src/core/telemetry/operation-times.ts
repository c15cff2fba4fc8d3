/*
 * Replaces operations of `App` with wrappers that report to telemetry how a call ended and how
 * long it took. The table names the event and a function that picks details from the call's
 * arguments. Results and errors pass through, so callers notice only that they now get a promise.
 */
import { App, type AppOperations } from '../app';
import { telemetry } from './telemetry';

/**
 * With `never[]`, functions with any parameter types fit into the table.
 */
type Details = (...args: never[]) => object;

const none = () => ({});

/** Operations whose result and duration are reported, with the names of their events. */
const TIMED: { [operation: string]: readonly [event: string, details: Details] } = {
  _uploadAudio: ['record_upload', (audio: Blob | undefined, seconds: number) => ({ duration_sec: seconds, blob_size: audio?.size })],
  _startRecord: ['record_start', none],
  _startNative: ['record_start_native', none],
  _stopRecord: ['record_stop', () => ({ had_recording: App.recording })],
  _stopNative: ['record_stop_native', none],
  setActive: ['rec_open', (id: string) => ({ rec_id_hash: String(id).slice(-8) })],
  loadList: ['list_load', none],
  loadMemory: ['memory_load', none],
};

/** Wraps the operations. Runs after all features have defined theirs. */
export function timeOperations(): void {
  const operations = App as unknown as { [name: string]: ((...args: never[]) => unknown) | undefined };
  for (const [name, [event, details]] of Object.entries(TIMED)) {
    const inner = operations[name as keyof AppOperations];
    if (!inner) continue;
    operations[name] = async (...args) => {
      const started = performance.now();
      // Taken before the operation runs, so `had_recording` tells the state at the call, not after
      // it.
      const meta = details(...args);
      const elapsed = () => ({ elapsed_ms: Math.round(performance.now() - started), ...meta });
      try {
        const result = await inner(...args);
        telemetry(`${event}_ok`, 'info', undefined, elapsed());
        return result;
      } catch (error) {
        // A thrown string has no `message`, so its own text is reported.
        const { message = String(error), stack } = error as Partial<Error>;
        telemetry(`${event}_fail`, 'error', message, { ...elapsed(), stack: stack?.slice(0, 800) });
        throw error;
      }
    };
  }
}
