import { KestroAuth } from './auth';
import { chooseApiBase } from './api-base';
import { installFeatures } from './features';
import { fetchJson, fetchTimed } from './fetch-json';
import { whenRestored } from './restored';
import { patchedFetch } from './request';
import { patchRequestObject } from './request-object';
import { whenReloadIsSafe } from './reload';
import { ensureFreshToken } from './session';
import { hasConsent } from './tokens';
import { watchOtherPages } from './user-change';

export { absoluteApi, apiBase, socketAddress } from './api-base';
export { KestroAuth, refusalOf, type AccountReply } from './auth';
export { API } from './endpoints';
export { FIRST_API } from './first-endpoints';
export { readEnvelope, type ApiEnvelope } from './envelope';
export { featureEnabled } from './features';
export { fetchJson, fetchTimed } from './fetch-json';
export { asNumber, asText, foundIn, listOf, textsOf, withoutNulls } from './list-of';
export { holdReload, mayReload, whenReloadIsSafe } from './reload';
export { whenRateLimited } from './request';
export { newKey, read, send, ServiceError, type AskOptions } from './service';
export { refreshAccess, settleSpentSession } from './session';
export { API_PREFIX, APP_KEY, HOME_PAGE, SUPPORT_EMAIL } from './settings';
export { backUp, loadItem, loadJson, saveItem, saveJson, storedKeys } from './storage';
export type { KestroInit } from './timeouts';
export { clearTokens, loadTokens, loadUser, type AuthReply, type UserProfile } from './tokens';
export { dataOwner, userIsLeaving, userSignal, whenUserLeaves } from './user-change';
export { within } from './within';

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
  watchOtherPages(() => whenReloadIsSafe(() => location.reload()));
  void whenRestored();
  window.fetch = patchedFetch as typeof fetch;
  patchRequestObject();
  Object.assign(window, { KestroAuth, __kxFetchTimed: fetchTimed, __kxFetchJson: fetchJson });
  installFeatures();
  if (hasConsent()) ensureFreshToken().catch((error: unknown) => console.warn('token check failed', error));
}
