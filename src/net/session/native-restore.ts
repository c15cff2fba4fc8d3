import { plugin } from '../../shell';
import { moveToOwners } from '../earlier-words';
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
 * A web view can lose its storage when the app is force-stopped. Brings back what is missing from the shell's backup
 * and starts the page once more when that signed the user in again.
 */
export async function restoreFromNative(): Promise<void> {
  const store = plugin('KestroNative');
  if (!store?.setBackupItem || !store.getBackupBundle) return;
  try {
    const access = localStorage.getItem('kestro_access');
    const owner = dataOwner();
    // While it is known whose they are.
    moveToOwners();
    const bundle: Backup = (await store.getBackupBundle()) ?? {};
    // Signed in or out meanwhile: the shell has told of the time before.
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
    // without storage or backup the user signs in again
  }
}

/**
 * A web view writes localStorage to the disk seconds later. After an app was closed sooner, the stored session may be the one before a
 * sign-out or a renewal: the service would take its old refresh token for a stolen one.
 */
function isOutdated({ kestro_access: access, kestro_access_exp: expiry, kestro_consent: consent }: Backup): boolean {
  // A shell that has kept nothing at all knows of no end either.
  const hasEnded = access === '' && Boolean(consent);
  return hasEnded || Number(expiry) > Number(localStorage.getItem('kestro_access_exp'));
}

/** Written past `write`, which would send the value straight back to the backup. */
function restore(key: string, value: string | undefined): boolean {
  if (typeof value !== 'string' || !value || localStorage.getItem(key) !== null) return false;
  localStorage.setItem(key, value);
  return true;
}
