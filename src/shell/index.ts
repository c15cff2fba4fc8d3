// All access to the native shell. Its objects are looked up with each use: the shell may inject them after the page's
// scripts have run, and each may lack any operation.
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

/** The address under which the page can load a file of the shell. */
export function fileAddress(path: string): string {
  return window.Capacitor?.convertFileSrc?.(path) ?? path;
}

/** Calls `found` once `find` returns a value, for objects that the shell injects late. Gives up silently after `ms`. */
export function whenAvailable<T>(find: () => T | undefined, found: (value: T) => void, ms = 18_000): void {
  const started = Date.now();
  const attempt = () => {
    const value = find();
    if (value !== undefined) found(value);
    else if (Date.now() - started < ms) setTimeout(attempt, 300);
  };
  attempt();
}
