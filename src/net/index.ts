import { KestroAuth } from './auth';
import { chooseApiBase } from './api-base';
import { fetchJson, fetchTimed } from './fetch-json';
import { patchedFetch } from './request';

export { absoluteApi, apiBase, socketAddress } from './api-base';
export { KestroAuth } from './auth';
export { API } from './endpoints';
export { readEnvelope, type ApiEnvelope } from './envelope';
export { fetchJson, fetchTimed } from './fetch-json';
export { LiveSocket, growingDelay, type LostConnection, type SocketMessage } from './live-socket';
export { holdReload, mayReload, whenReloadIsSafe } from './reload';
export { whenRateLimited } from './request';
export { API_PREFIX, APP_KEY } from './settings';
export { backUp, read, readJson, write, writeJson } from './storage';
export type { KestroInit } from './timeouts';
export { loadTokens, loadUser, whenUserLeaves, type AuthReply, type UserProfile } from './tokens';

declare global {
  interface Window {
    KestroAuth: typeof KestroAuth;
    __kxFetchTimed: typeof fetchTimed;
    __kxFetchJson: typeof fetchJson;
    __KESTRIX_BOOTSTRAP_LOADED?: boolean;
  }
}

/** Runs before any other module: from here on, a bare API path is all that a caller needs. */
export function installNetwork(): void {
  if (window.__KESTRIX_BOOTSTRAP_LOADED) return;
  window.__KESTRIX_BOOTSTRAP_LOADED = true;
  chooseApiBase();
  window.fetch = patchedFetch as typeof fetch;
  Object.assign(window, { KestroAuth, __kxFetchTimed: fetchTimed, __kxFetchJson: fetchJson });
}
