import { injected, isEmbedded, plugin } from '../../shell';

/** How this install gets its updates. */
type Channel = 'ios' | 'android-ota' | 'android-store' | 'web';

// The iOS shell loads the page with the Android shell's address, so it is asked for first.
const isIos = () => injected()?.isIOS === true || navigator.userAgent.includes('KestrixiOS');
const isAndroid = () => isEmbedded() || injected()?.isAndroid === true || window.AndroidNative !== undefined;

export function channel(): Channel {
  if (isIos()) return 'ios';
  if (!isAndroid()) return 'web';
  return plugin('KestroNative')?.checkUpdate ? 'android-ota' : 'android-store';
}

/** What the shell's update check has said. */
let shellVersion = '';

export function noteShellVersion(version: string | undefined): void {
  shellVersion ||= version ?? '';
}

/** Some shells tell their version only with an answer about updates. */
export async function askShellVersion(): Promise<void> {
  if (versionLabel() || !plugin('KestroNative')?.checkUpdate) return;
  noteShellVersion((await plugin('KestroNative')!.checkUpdate!().catch(() => undefined))?.current);
}

/** The installed version as screens show it; "" while the shell hasn't told it. */
export function versionLabel(): string {
  if (shellVersion) return `v${shellVersion}`;
  if (isIos()) {
    const version = /^ios-([\d.]+)/.exec(window.__KESTRO_APP_VERSION ?? '')?.[1];
    return version ? `v${version}` : '';
  }
  try {
    const version = window.AndroidNative?.versionSync?.();
    if (version) return `v${version}`;
  } catch {
    // an older shell; the page's own name serves
  }
  return channel() === 'web' ? '网页版' : '';
}

/** The versions of the shell and of the page. */
export function kxReadApkVer(): string {
  const shell = versionLabel();
  return `APK ${shell.startsWith('v') ? shell : 'web'} · H5 v0.7.0`;
}
