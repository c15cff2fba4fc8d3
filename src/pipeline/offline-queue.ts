import type { NativeUploadPayload, OfflineSummary, WebUploadPayload } from './types';

type Refusal = { ok: false; reason: 'terminal'; lastError: string } | { ok: false; reason: 'cooldown'; waitSec: number };

/** Keeps recordings whose upload failed and sends them again. */
export const offlineQueue = {
  /**
   * True once the recording is stored. `stopped` keeps it without sending it again by itself: "terminal" for a final
   * refusal, "stopped" when only the user may start it.
   */
  async enqueue(
    _type: 'web' | 'native',
    _payload: WebUploadPayload | NativeUploadPayload,
    _lastError?: string,
    _stopped?: 'terminal' | 'stopped',
  ): Promise<boolean> {
    return false;
  },
  summary: async (): Promise<OfflineSummary> => ({ pending: 0, failed: 0, items: [] }),
  retry: async (_id: number): Promise<Refusal | object | null> => null,
  /** Stops the automatic re-sending; the audio stays. */
  cancel: async (_id: number): Promise<void> => undefined,
  delete: async (_id: number): Promise<void> => undefined,
};
