import { holdReload } from '../../net';
import { holdKeepAlive } from '../../shell/keep-alive';

/**
 * While somebody is being translated, the app stays alive in the background, the screen stays on and the page isn't
 * exchanged for a newer one.
 */
export function stayAwake(signal: AbortSignal): void {
  const releases = [holdKeepAlive(), holdReload('translation')];
  let screen: WakeLockSentinel | undefined;
  const keepScreenOn = async () => {
    if (document.hidden) return;
    screen = await navigator.wakeLock?.request('screen').catch(() => undefined);
    if (signal.aborted) void screen?.release();
  };
  // The system takes the lock back whenever the page is hidden.
  document.addEventListener('visibilitychange', () => void keepScreenOn(), { signal });
  void keepScreenOn();
  signal.addEventListener('abort', () => {
    for (const release of releases) release();
    void screen?.release();
  }, { once: true });
}
