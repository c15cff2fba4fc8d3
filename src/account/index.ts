import { LAYER, openOverlay, opener, publish, type Visit } from '../core';
import { fetchInto } from '../core/places/navigation';
import { KestroAuth, loadTokens, settleSpentSession } from '../net';
import { CONSENT_VERSION, consentStep, type ConsentStep } from './consent';
import type { ForgotPasswordOptions } from './forgot-password';
import './cover.css';

declare module '../core/events' {
  interface AppEvents {
    /** The signed-in user's profile changed on this device. */
    'profile-changed': void;
  }
}

declare global {
  interface Window {
    __odConsentTest: { show(): void; CUR: string };
    __kxRunOneKey?: () => void;
    __kxRebindPhone: typeof openRebindPhone;
    __kxForgotPw: typeof openForgotPassword;
  }
}

/** Failed imports are reported by `core`. */
const ignoreFailure = () => undefined;

// Signed-in users see none of these screens, so they aren't part of the first bundle.

export const openForgotPassword: (options?: ForgotPasswordOptions) => void = opener(() =>
  import('./forgot-password').then(({ showForgotPassword }) => showForgotPassword),
);

export const openRebindPhone: () => void = opener(() => import('./rebind-phone').then(({ showRebindPhone }) => showRebindPhone));

/** The form of the earlier account panel. */
export async function showGuestForm(visit: Visit): Promise<void> {
  (await import('./legacy/guest-form')).showGuestForm(visit);
}

/** Provided by a later feature: what the sign-in form says about data that the device has kept. */
export const atSignIn = { kept: async (): Promise<string | undefined> => undefined };

/** True for a phone account with a session that may still be valid. */
function isSignedIn(): boolean {
  const user = KestroAuth.getUser();
  const { access, refresh } = loadTokens();
  // A script in the page's head sets this class if the stored session has expired.
  return (
    user?.is_anonymous === false &&
    Boolean(user.phone) &&
    Boolean(access ?? refresh) &&
    !document.documentElement.classList.contains('kx-preauth')
  );
}

/** Covers the app at once; the sign-in screen is fetched afterwards. */
export function coverApp(): void {
  const { element: cover, close } = openOverlay({ name: 'gate', layer: LAYER.gate, label: '登录', dismissible: false });
  cover.id = 'kx-entry-gate';
  void fetchInto(cover, () => import('./entry-gate')).then((gate) => (window.__kxRunOneKey = gate?.showEntryGate(cover, close)));
}

/** Asks for the consent that `required` names. The dialog's code calls it again: the user may have agreed in the form meanwhile. */
function askConsent(required: () => ConsentStep | undefined): void {
  if (required()) void import('./consent-gate').then((gate) => gate.showConsentGate(required), ignoreFailure);
}

export function installAccount(): void {
  publish({
    __odConsentTest: { show: () => askConsent(() => 'first-run'), CUR: CONSENT_VERSION },
    __kxRebindPhone: openRebindPhone,
    __kxForgotPw: openForgotPassword,
  });
  if (!isSignedIn()) {
    settleSpentSession().catch(() => undefined);
    coverApp();
  }
  askConsent(consentStep);
}
