import { plugin } from '../shell';
import { whenReloadIsSafe } from './reload';
import { MIRROR_KEYS } from './storage';

const SIGN_IN: readonly string[] = ['kestro_access', 'kestro_refresh', 'kestro_user'];
const RELOADED = 'kx_kv_restored_reload';

/**
 * A web view can lose its storage when the app is force-stopped. Brings back what is missing from the shell's backup
 * and starts the page once more when that signed the user in again.
 */
export async function restoreFromNative(): Promise<void> {
  const store = plugin('KestroNative');
  if (!store?.setBackupItem || !store.getBackupBundle) return;
  try {
    const wasSignedOut = !localStorage.getItem('kestro_access');
    const bundle = (await store.getBackupBundle()) ?? {};
    const restored = MIRROR_KEYS.filter((key) => restore(key, bundle[key]));
    restore('kx_list_cache_v1', bundle.kx_list_cache_head);
    if (!wasSignedOut || !restored.some((key) => SIGN_IN.includes(key)) || sessionStorage.getItem(RELOADED)) return;
    sessionStorage.setItem(RELOADED, '1');
    whenReloadIsSafe(() => location.reload());
  } catch {
    // without storage or backup the user signs in again
  }
}

/** Written past `write`, which would send the value straight back to the backup. */
function restore(key: string, value: string | undefined): boolean {
  if (typeof value !== 'string' || !value || localStorage.getItem(key) !== null) return false;
  localStorage.setItem(key, value);
  return true;
}
