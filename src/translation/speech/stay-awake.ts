import { holdReload } from '../../net';
import { holdKeepAlive } from '../../shell/keep-alive';

/** Until the signal aborts, the app stays alive in the background, the screen stays on, and no new build is loaded. */
export function stayAwake(signal: AbortSignal): void {
  const releases = [holdKeepAlive(), holdReload('translation')];
  let screen: WakeLockSentinel | undefined;
  const keepScreenOn = async () => {
    if (document.hidden) return;
    screen = await navigator.wakeLock?.request('screen').catch(() => undefined);
    if (signal.aborted) void screen?.release();
  };
  // The system releases the lock when the page is hidden.
  document.addEventListener('visibilitychange', () => void keepScreenOn(), { signal });
  void keepScreenOn();
  signal.addEventListener('abort', () => {
    for (const release of releases) release();
    void screen?.release();
  }, { once: true });
}
