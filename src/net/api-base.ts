import { isEmbedded, shellPlatform } from '../shell';
import { API_PREFIX, PRODUCTION_ORIGIN } from './settings';

/**
 * Decides once, at load, which origin API paths go to: the shell's own choice, else the production origin inside a
 * shell or on a local scheme, else the page's own origin.
 */
export function chooseApiBase(): void {
  if (window.__KESTRO_API_BASE__) return;
  const localScheme = location.protocol === 'file:' || location.protocol === 'capacitor:'
    || /^https?:\/\/localhost(:\d+)?$/i.test(location.origin);
  if ((shellPlatform() || isEmbedded() || localScheme) && PRODUCTION_ORIGIN) window.__KESTRO_API_BASE__ = PRODUCTION_ORIGIN;
}

/** An origin; some shells end it with a slash. */
export function apiBase(): string {
  return (window.__KESTRO_API_BASE__ || '').replace(/\/+$/, '');
}

export function withApiBase(url: string): string {
  return url.startsWith('/api/') ? apiBase() + url : url;
}

/** An absolute address, for what bypasses the request layer: sockets, native uploads. */
export function absoluteApi(path: string): URL {
  return new URL(path, apiBase() || location.origin);
}

/** True for addresses of the app's API on the API base or the page's own origin; foreign hosts never count. */
export function isKestroApi(url: string): boolean {
  if (!url) return false;
  if (url.startsWith(API_PREFIX)) return true;
  try {
    const { origin, pathname } = new URL(url, location.href);
    const own = origin === location.origin || (apiBase() !== '' && origin === new URL(apiBase()).origin);
    return own && pathname.startsWith(API_PREFIX);
  } catch {
    return false;
  }
}
