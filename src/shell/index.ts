// The one door to the native shell. Every object is looked up at the moment of use: the shell injects some of
// them after the page's scripts have run, and each may lack any operation.
export * from './types';
import type { InjectedBridge, NativePlugins } from './types';

/** The object that the shell injects into the page. Not the plugin of the same name. */
export function injected(): InjectedBridge | undefined {
  return window.KestroNative;
}

export function plugin<Name extends keyof NativePlugins>(name: Name): NativePlugins[Name] | undefined {
  return window.Capacitor?.Plugins?.[name];
}

/** "android", "ios" or another platform word inside a shell; undefined in a browser. */
export function shellPlatform(): string | undefined {
  try {
    const platform = window.Capacitor?.getPlatform?.();
    return platform && platform !== 'web' ? platform : undefined;
  } catch {
    return undefined;
  }
}

export function isEmbedded(): boolean {
  return new URLSearchParams(location.search).get('embed') === 'android' || navigator.userAgent.includes('KestrixAndroid');
}

/** An address under which the page can load a file of the shell's. */
export function fileAddress(path: string): string {
  return window.Capacitor?.convertFileSrc?.(path) ?? path;
}

/** Waits for something that the shell may inject late; gives up silently after `ms`. */
export function whenAvailable<T>(look: () => T | undefined, found: (value: T) => void, ms = 18_000): void {
  const started = Date.now();
  const attempt = () => {
    const value = look();
    if (value !== undefined) found(value);
    else if (Date.now() - started < ms) setTimeout(attempt, 300);
  };
  attempt();
}
