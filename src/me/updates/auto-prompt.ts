import { $, activeView, hasOverlay } from '../../core';
import { noteUnasked } from '../../core/ui/double-tap';
import { loadItem, mayReload, saveItem } from '../../net';
import { plugin, type UpdateInfo } from '../../shell';
import { channel, noteShellVersion } from './channel';
import { isUpdateOpen, showUpdate, type UpdateKind } from './dialog';
import { noteUpdate } from './known';
import { when } from './quiet';
import { isMandatory, offeredVersion } from './release';
import { findRegistration, hasLeftOver } from './worker';

// Looks for updates shortly after the start, and when the user returns after a while. An update is offered at most once
// until the page is reloaded, and only where the dialog interrupts nothing.

const PROMPTED = 'kx_ota_prompted';
const SNOOZED_UNTIL = 'kx_ota_snooze_until';
const LAST_LOOK = 'kx_ota_last_auto_check';
/** The time of the last check at the app's start. */
const LAST_START_CHECK = 'kx_last_update_check';

const START_MS = 2500;
const RETRY_MS = 15_000;
const RETURN_MS = 800;
const START_CHECK_FRESH_MS = 60_000;
const LOOK_AGAIN_MS = 30 * 60_000;
const SNOOZE_MS = 24 * 3_600_000;

let shown = false;
let parked: { kind: UpdateKind; info: UpdateInfo } | undefined;
let mayRetry = true;

/** The age of a stored time. One in the future was stored before the clock was set back, and counts as old. */
const ageOf = (key: string) => Math.abs(Date.now() - Number(loadItem(key)));

function isSnoozed(): boolean {
  const left = Number(loadItem(SNOOZED_UNTIL)) - Date.now();
  return left > 0 && left <= SNOOZE_MS;
}

/** False on the day on which the user has postponed this version. */
function mayOffer(info: UpdateInfo): boolean {
  if (shown || isUpdateOpen()) return false;
  if (isMandatory(info)) return true;
  const version = offeredVersion(info);
  return (version !== '' && version !== loadItem(PROMPTED)) || !isSnoozed();
}

const isTyping = () => document.activeElement?.matches('input, textarea') === true;
const isAtHome = () => activeView() === 'rec' && mayReload() && !hasOverlay() && !isTyping() && !$('#kx-entry-gate');

/** Offers the update now, or when the user is back at the list with nothing going on. */
function offer(kind: UpdateKind, info: UpdateInfo): void {
  if (!mayOffer(info)) return;
  const isWaiting = parked !== undefined;
  parked = { kind, info };
  if (!isWaiting) when(() => isUpdateOpen() || isAtHome(), showParked);
}

function showParked(): void {
  const { kind, info } = parked!;
  parked = undefined;
  if (!mayOffer(info)) return;
  shown = true;
  const version = offeredVersion(info);
  if (version) saveItem(PROMPTED, version);
  noteUnasked(showUpdate(kind, info, () => saveItem(SNOOZED_UNTIL, String(Date.now() + SNOOZE_MS))));
}

/** Handles the result of the shell's check at the app's start. */
function takeShellUpdate(info: UpdateInfo | null | undefined): void {
  noteShellVersion(info?.current);
  if (!info?.needsUpdate || isUpdateOpen() || channel() !== 'android-ota') return;
  noteUpdate(true);
  offer('android', info);
}

async function look(): Promise<void> {
  saveItem(LAST_LOOK, String(Date.now()));
  const by = channel();
  if (by === 'web') return lookAtSite();
  if (by !== 'android-ota' || ageOf(LAST_START_CHECK) < START_CHECK_FRESH_MS) return;
  try {
    takeShellUpdate(await plugin('KestroNative').ask('checkUpdate'));
  } catch {
    if (mayRetry && !shown) setTimeout(() => void look(), RETRY_MS);
    mayRetry = false;
  }
}

/** Looks for a new build. A new one installs itself; a postponed one needs the user's confirmation. */
async function lookAtSite(): Promise<void> {
  if (!navigator.serviceWorker?.controller) return;
  if (hasLeftOver()) offer('web', {});
  else await (await findRegistration())?.update();
}

export function installAutoPrompt(): void {
  window.__kxOtaAutoPrompt = takeShellUpdate;
  takeShellUpdate(window.__kxOtaPendingAuto);
  window.__kxOtaPendingAuto = null;
  const lookQuietly = () => void look().catch(() => undefined);
  setTimeout(lookQuietly, START_MS);
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && ageOf(LAST_LOOK) >= LOOK_AGAIN_MS) setTimeout(lookQuietly, RETURN_MS);
  });
}
