import { plugin } from '../../shell';
import { reloadWhenSafe } from '../reload';
import { MIRROR_KEYS } from '../storage';
import { dataOwner, userLeaves } from '../user-change';
import { SESSION_KEYS } from './tokens';

const SIGN_IN: readonly string[] = ['kestro_access', 'kestro_refresh', 'kestro_user'];
const RELOADED = 'kx_kv_restored_reload';

interface Backup {
  [key: string]: string | undefined;
}

/**
 * Restores missing entries from the shell's backup, because a web view can lose its storage when the app is force-stopped.
 * Reloads the page if that has signed the user in again.
 */
export async function restoreFromNative(): Promise<void> {
  const store = plugin('KestroNative');
  if (!store.has('setBackupItem')) return;
  try {
    const access = localStorage.getItem('kestro_access');
    const owner = dataOwner();
    const bundle: Backup = (await store.ask('getBackupBundle')) ?? {};
    // The user has signed in or out since the backup was read: it is out of date.
    if (localStorage.getItem('kestro_access') !== access) return;
    if (access && isOutdated(bundle)) for (const key of SESSION_KEYS) if (key in bundle) localStorage.removeItem(key);
    const restored = MIRROR_KEYS.filter((key) => restore(key, bundle[key]));
    restore('kx_list_cache_v1', bundle.kx_list_cache_head);
    if (owner && owner !== dataOwner()) {
      userLeaves();
      return reloadWhenSafe();
    }
    if (access || !restored.some((key) => SIGN_IN.includes(key)) || sessionStorage.getItem(RELOADED)) return;
    sessionStorage.setItem(RELOADED, '1');
    reloadWhenSafe();
  } catch {
    // no storage or no backup: the user signs in again
  }
}

/**
 * Web views write localStorage to the disk seconds late. If the app was closed before that, the stored session is the one
 * before a sign-out or a renewal, whose old refresh token the service would take for a stolen one.
 */
function isOutdated({ kestro_access: access, kestro_access_exp: expiry, kestro_consent: consent }: Backup): boolean {
  // An empty backup doesn't mean that the session has ended.
  const hasEnded = access === '' && Boolean(consent);
  return hasEnded || Number(expiry) > Number(localStorage.getItem('kestro_access_exp'));
}

/** Writes to localStorage without sending the value back to the backup. */
function restore(key: string, value: string | undefined): boolean {
  if (typeof value !== 'string' || !value || localStorage.getItem(key) !== null) return false;
  localStorage.setItem(key, value);
  return true;
}
