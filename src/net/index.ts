import { chooseApiBase } from './api-base';
import { reloadWhenSafe } from './reload';
import { patchedFetch } from './request';
import { patchRequestObject } from './request-object';
import { KestroAuth } from './session/auth';
import { ensureFreshToken } from './session/renewal';
import { whenRestored } from './session/restored';
import { hasConsent } from './session/tokens';
import { dataOwner, watchOtherPages } from './user-change';
import { forgetCopies } from './user-data';

export { absoluteApi, apiBase } from './api-base';
export { KestroAuth, refusalOf } from './session/auth';
export { API } from './endpoints';
export { FIRST_API } from './first-endpoints';
export { dataOf, type ApiEnvelope } from './envelope';
export { fetchFile } from './fetch-file';
export { asText, identified, inForm, listOf, textsOf } from './list-of';
export { hasUnsent, holdReload, holdUnsent, mayReload, reloadWhenSafe, whenReloadIsSafe } from './reload';
export { whenRateLimited } from './request';
export { newKey, read, send, type AskOptions } from './service';
export { ServiceError } from './service-error';
export { refreshAccess, settleSpentSession } from './session/renewal';
export { APP_KEY, HOME_PAGE, SUPPORT_EMAIL } from './settings';
export { backUp, loadItem, loadJson, saveItem, saveJson } from './storage';
export { clearTokens, loadTokens, loadUser, type AccountReply, type AuthReply, type UserProfile } from './session/tokens';
export { dataOwner, deletedUser, isFirstUser, userIsLeaving, userSignal, whenUserLeaves } from './user-change';
export { within } from './within';

declare global {
  interface Window {
    KestroAuth: typeof KestroAuth;
    __KESTRIX_BOOTSTRAP_LOADED?: boolean;
  }
}

/** Runs before any other module. From then on, `fetch` takes bare API paths and adds origin, key and token. */
export function installNetwork(): void {
  if (window.__KESTRIX_BOOTSTRAP_LOADED) return;
  window.__KESTRIX_BOOTSTRAP_LOADED = true;
  chooseApiBase();
  watchOtherPages(() => {
    // A recording that exists only here delays the reload: its upload may need a new sign-in first.
    window.dispatchEvent(new Event('kestro-auth-expired'));
    reloadWhenSafe();
  });
  // Earlier versions left a user's copies on the device when they signed out: they aren't for the next user.
  whenRestored().then(() => dataOwner() || forgetCopies()).catch(() => undefined);
  window.fetch = patchedFetch as typeof fetch;
  patchRequestObject();
  window.KestroAuth = KestroAuth;
  if (hasConsent()) ensureFreshToken().catch((error: unknown) => console.warn('token check failed', error));
}
