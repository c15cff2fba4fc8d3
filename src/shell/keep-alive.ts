import { injected } from './index';

// The shell has one keep-alive service for the whole app. It runs while anybody needs it and stops when the last
// holder lets go, so that a finished upload never ends the service under a running recording.

export interface KeepAliveNotice {
  title: string;
  text: string;
  ticking: boolean;
}

const holders = new Map<symbol, KeepAliveNotice | undefined>();

/**
 * Keeps the app alive in the background until the returned function is called. The notice of the oldest holder
 * that gave one is shown.
 */
export function holdKeepAlive(notice?: KeepAliveNotice): () => void {
  const holder = Symbol('keep-alive');
  if (holders.size === 0) quietly(() => injected()?.startRecordingKeepAlive?.());
  holders.set(holder, notice);
  showNotice();
  return () => {
    if (!holders.delete(holder)) return;
    if (holders.size === 0) quietly(() => injected()?.stopRecordingKeepAlive?.());
    else showNotice();
  };
}

function showNotice(): void {
  const notice = [...holders.values()].find(Boolean);
  if (notice) quietly(() => injected()?.updateRecordingKeepAlive?.(notice));
}

function quietly(call: () => Promise<unknown> | undefined): void {
  try {
    void call()?.catch(() => undefined);
  } catch {
    // keeping alive is a help, never a condition
  }
}
