import { keepScreenOn } from '../../core/device/keep-screen-on';
import { holdReload } from '../../net';
import { holdKeepAlive } from '../../shell/keep-alive';

/** Until the signal aborts, the app stays alive in the background, the screen stays on, and no new build is loaded. */
export function stayAwake(signal: AbortSignal): void {
  const releases = [holdKeepAlive(), holdReload('translation')];
  keepScreenOn(signal);
  signal.addEventListener('abort', () => releases.forEach((release) => release()), { once: true });
}
