import { within } from '../../net';
import { plugin } from '../../shell';

// The shell downloads the package, even in the background. The page polls for its progress.

export type DownloadStep =
  | { is: 'running'; percent?: number }
  | { is: 'done' }
  | { is: 'failed'; why: string };

declare global {
  interface Window {
    /** The time without progress after which a download has failed, in ms. */
    __KX_OTA_STALL_MS?: number;
  }
}

const POLL_MS = 600;
const ANSWER_MS = 5000;

/** Downloads the new package. `changed` receives each step until the signal ends. */
export async function downloadPackage(changed: (step: DownloadStep) => void, signal: AbortSignal): Promise<void> {
  const shell = plugin('KestroNative');
  const patience = Math.max(1000, Number(window.__KX_OTA_STALL_MS) || 60_000);
  let best = { soFar: -1, percent: -1, at: Date.now() };
  changed({ is: 'running', percent: 0 });
  // The call may resolve only after the download. A rejection means that it hasn't started.
  let begun = true;
  shell.ask('triggerSelfUpdate', { cbId: 'z' }).catch(() => (begun = false));
  while (!signal.aborted) {
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    // A single missing reply doesn't matter; the time without progress decides.
    const status = await within(ANSWER_MS, shell.ask('getOtaStatus')).catch(() => undefined);
    if (signal.aborted) return;
    if (!begun) return changed({ is: 'failed', why: '下载启动失败，请检查网络后重试' });
    const { soFar = -1, percent = -1 } = status ?? {};
    if (status?.failed) return changed({ is: 'failed', why: '下载已中断，请检查网络后重试' });
    if ((status?.done && status.apkReady) || percent >= 100) return changed({ is: 'done' });
    if (soFar > best.soFar || percent > best.percent) best = { soFar, percent, at: Date.now() };
    if (Date.now() - best.at >= patience) return changed({ is: 'failed', why: '下载长时间无进展，请检查网络后重试' });
    if (status) changed({ is: 'running', percent: percent >= 0 ? percent : undefined });
  }
}

export const installPackage = (): void => plugin('KestroNative').tell('installUpdate');

/** Cancels a download. Settles even if the shell doesn't reply. */
export const cancelDownload = (): Promise<unknown> =>
  within(ANSWER_MS, plugin('KestroNative').ask('cancelUpdate')).catch(() => undefined);
