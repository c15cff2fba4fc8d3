// All access to the native shell. Others write the shells: each may lack any operation, answer with a value or a promise, or
// throw. `Door` hides these differences.
import { door } from './door';
import type { NativePlugins } from './types';

export * from './types';

/** The object that the shell injects into the page. Not the plugin of the same name. */
export const injected = door(() => window.KestroNative);

/** The older injected object. */
export const android = door(() => window.AndroidNative);

/** A plugin that is registered with the shell's bridge. */
export const plugin = <Name extends keyof NativePlugins>(name: Name) =>
  door<NativePlugins[Name]>(() => window.Capacitor?.Plugins?.[name]);

/** The phone's audio devices. */
export const audioRoute = door(() => window.__odAudioRouteBridge ?? window.Capacitor?.Plugins?.AudioRoute);

const bridge = door(() => window.Capacitor);

/** "android", "ios" or another platform word inside a shell; undefined in a browser. */
export function shellPlatform(): string | undefined {
  const platform = bridge.now('getPlatform');
  return platform === 'web' ? undefined : platform || undefined;
}

export function isEmbedded(): boolean {
  return new URLSearchParams(location.search).get('embed') === 'android' || navigator.userAgent.includes('KestrixAndroid');
}

/** The address under which the page can load a file of the shell. */
export const fileAddress = (path: string): string => bridge.now('convertFileSrc', path) ?? path;

/** Calls `found` with what `find` returns once it is there, for objects that the shell injects late. Gives up silently after `ms`. */
export function whenAvailable<T>(find: () => T | undefined | null | false, found: (value: T) => void, ms = 18_000): void {
  const started = Date.now();
  const attempt = () => {
    const value = find();
    if (value) found(value);
    else if (Date.now() - started < ms) setTimeout(attempt, 300);
  };
  attempt();
}
