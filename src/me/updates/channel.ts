import { PAGE_VERSION } from '../../core/version';
import { asText } from '../../net';
import { android, injected, isEmbedded, plugin } from '../../shell';

/** The source of this installation's updates. */
type Channel = 'ios' | 'android-ota' | 'android-store' | 'web';

// iOS is checked first, because its shell loads the page with the Android shell's address.
const isIos = () => injected.has('isIOS') || navigator.userAgent.includes('KestrixiOS');
const isAndroid = () => isEmbedded() || injected.has('isAndroid') || window.AndroidNative !== undefined;

export function channel(): Channel {
  if (isIos()) return 'ios';
  if (!isAndroid()) return 'web';
  return plugin('KestroNative').has('checkUpdate') ? 'android-ota' : 'android-store';
}

/** The version reported by the shell's update check. */
let shellVersion = '';

export function noteShellVersion(version: string | undefined): void {
  shellVersion ||= version ?? '';
}

/** Reads the version from the update check, because some shells don't report it otherwise. */
export async function askShellVersion(): Promise<void> {
  if (!versionLabel()) noteShellVersion((await plugin('KestroNative').ask('checkUpdate').catch(() => undefined))?.current);
}

/** The installed version as displayed. "" until the shell has reported it. */
export function versionLabel(): string {
  if (shellVersion) return `v${shellVersion}`;
  if (isIos()) {
    const version = /^ios-([\d.]+)/.exec(asText(window.__KESTRO_APP_VERSION))?.[1];
    return version ? `v${version}` : '';
  }
  const version = android.now('versionSync');
  if (version) return `v${version}`;
  return channel() === 'web' ? '网页版' : '';
}

/** The versions of the shell and of the page. */
export function kxReadApkVer(): string {
  const shell = versionLabel();
  return `APK ${shell.startsWith('v') ? shell : 'web'} · H5 v${PAGE_VERSION}`;
}
