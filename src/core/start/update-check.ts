import { loadItem, saveItem } from '../../net';
import { injected, type UpdateInfo } from '../../shell';
import { publish } from '../app';

declare global {
  interface Window {
    /** Shows the update prompt; set when the update screen is loaded. */
    __kxOtaAutoPrompt?: (update: UpdateInfo) => void;
    /** An update found before the update screen was loaded, which then shows it. */
    __kxOtaPendingAuto?: UpdateInfo | null;
  }
}

const LAST_CHECK = 'kx_last_update_check';
const PAUSE_MS = 300_000;
const RETRY_MS = 15_000;

/** Asks the shell for a newer version, at most every five minutes. Only the user starts the update. */
export async function checkForUpdate(isRetry = false): Promise<void> {
  if (!injected.has('isAndroid') || !injected.has('checkUpdate')) return;
  // `abs`, because the clock may have been set back since the last check.
  if (Math.abs(Date.now() - Number(loadItem(LAST_CHECK))) < PAUSE_MS) return;
  saveItem(LAST_CHECK, String(Date.now()));
  let update: UpdateInfo | undefined;
  try {
    update = await injected.ask('checkUpdate');
  } catch {
    saveItem(LAST_CHECK, null);
    if (!isRetry) setTimeout(() => void checkForUpdate(true), RETRY_MS);
    return;
  }
  if (!update?.needsUpdate) return;
  if (update.latest && update.current && update.latest.trim() === update.current.trim()) return;
  if (window.__kxOtaAutoPrompt) window.__kxOtaAutoPrompt(update);
  else publish({ __kxOtaPendingAuto: update });
}
