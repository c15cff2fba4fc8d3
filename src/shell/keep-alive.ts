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
 * Keeps the app alive in the background until the returned function is called. While somebody records or talks, the
 * service shows its own notice; after that, the oldest of those given here.
 */
export function holdKeepAlive(notice?: KeepAliveNotice): () => void {
  const holder = Symbol('keep-alive');
  holders.set(holder, notice);
  if (notice) showNotice();
  else start();
  return () => {
    if (!holders.delete(holder)) return;
    if (holders.size === 0) quietly(() => injected()?.stopRecordingKeepAlive?.());
    else showNotice();
  };
}

const start = () => quietly(() => injected()?.startRecordingKeepAlive?.());

function showNotice(): void {
  const notices = [...holders.values()];
  const [oldest] = notices;
  if (!oldest || notices.includes(undefined)) return;
  // The shell ends the service with a recording that it cancels.
  start();
  quietly(() => injected()?.updateRecordingKeepAlive?.(oldest));
}

function quietly(call: () => Promise<unknown> | undefined): void {
  try {
    void call()?.catch(() => undefined);
  } catch {
    // keeping alive is a help, never a condition
  }
}
