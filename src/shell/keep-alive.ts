import { injected } from './index';

// The shell has one keep-alive service for the whole app. It runs until the last hold is released: a finished upload must not
// end it during a recording.

export interface KeepAliveNotice {
  title: string;
  text: string;
  ticking: boolean;
}

/** For the work that follows a recording or a talk. */
export const AFTERWARDS: KeepAliveNotice = { title: '正在整理', text: '离开应用后仍会继续', ticking: false };

const holders = new Map<symbol, KeepAliveNotice | undefined>();

/**
 * Keeps the app alive in the background until the returned function is called. A hold without a notice, for a recording or
 * a talk, shows the shell's own notice. Else the oldest given notice is shown.
 */
export function holdKeepAlive(notice?: KeepAliveNotice): () => void {
  const holder = Symbol('keep-alive');
  holders.set(holder, notice);
  if (notice) showNotice();
  else start();
  return () => {
    if (!holders.delete(holder)) return;
    if (holders.size === 0) injected.tell('stopRecordingKeepAlive');
    else showNotice();
  };
}

const start = () => injected.tell('startRecordingKeepAlive');

function showNotice(): void {
  const notices = [...holders.values()];
  const [oldest] = notices;
  if (!oldest || notices.includes(undefined)) return;
  // The shell stops the service when it cancels a recording: start it again.
  start();
  injected.tell('updateRecordingKeepAlive', oldest);
}
