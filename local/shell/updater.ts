/*
 * Plays a download by the clock: `triggerSelfUpdate` notes the time, and each status is computed
 * from it and from `window.localUpdate`, which can be changed meanwhile. Cancelling and installing
 * are only noted in `asked`.
 */
import type { DownloadStatus, NativePlugins, UpdateInfo } from '../../src/shell/types';

declare global {
  interface Window {
    /** Updates of the app, for tests and manual trials: `localUpdate.info = { needsUpdate: true, latest: '2.1.0' }`. */
    localUpdate: { info: UpdateInfo; downloadMs: number; breaksAt?: number; asked: string[] };
  }
}

window.localUpdate = { info: { needsUpdate: false, current: '2.0.9' }, downloadMs: 3000, asked: [] };

let startedAt = 0;

function status(): DownloadStatus {
  const { downloadMs, breaksAt = Infinity } = window.localUpdate;
  // With 3000 ms for the download, 1500 ms after the start give 50 percent. With `breaksAt` at 40,
  // that status counts as failed.
  const percent = Math.min(100, Math.floor(((Date.now() - startedAt) / downloadMs) * 100));
  return { failed: percent >= breaksAt, percent, soFar: percent * 180_000, done: percent === 100, apkReady: percent === 100 };
}

const note = (call: string) => async () => void window.localUpdate.asked.push(call);

/** Imitates the download and installation of an update. */
export const updater: NativePlugins['KestroNative'] = {
  checkUpdate: async () => window.localUpdate.info,
  async triggerSelfUpdate() {
    startedAt = Date.now();
  },
  getOtaStatus: async () => status(),
  cancelUpdate: note('cancel'),
  installUpdate: note('install'),
};
