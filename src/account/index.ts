import { LAYER, openOverlay, opener, publish, type Visit } from '../core';
import { fetched } from '../core/places/navigation';
import { KestroAuth, loadTokens, settleSpentSession } from '../net';
import { CONSENT_VERSION, consentStep, type ConsentStep } from './consent';
import type { ForgotPasswordOptions } from './forgot-password';
import './cover.css';

export type { ForgotPasswordOptions } from './forgot-password';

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

/** A screen that can't be fetched is reported to the user in one place. */
const toldByCore = () => undefined;

// Nobody who is signed in sees any of these screens, so none is part of the first bundle.

export const openForgotPassword: (options?: ForgotPasswordOptions) => void = opener(() =>
  import('./forgot-password').then(({ showForgotPassword }) => showForgotPassword),
);

export const openRebindPhone: () => void = opener(() => import('./rebind-phone').then(({ showRebindPhone }) => showRebindPhone));

/** The form of the earlier account panel. */
export async function showGuestForm(visit: Visit): Promise<void> {
  (await import('./legacy/guest-form')).showGuestForm(visit);
}

/** A phone account whose session may still be good. Without one, nothing of the app can be used. */
function isSignedIn(): boolean {
  const user = KestroAuth.getUser();
  const { access, refresh } = loadTokens();
  // The page's head hides the app when the stored session has run out.
  return (
    user?.is_anonymous === false &&
    Boolean(user.phone) &&
    Boolean(access ?? refresh) &&
    !document.documentElement.classList.contains('kx-preauth')
  );
}

/** The cover is there at once; what stands on it follows. */
export function coverApp(): void {
  const { element: cover, close } = openOverlay({ name: 'gate', layer: LAYER.gate, label: '登录', dismissible: false });
  cover.id = 'kx-entry-gate';
  void fetched(cover, () => import('./entry-gate')).then((gate) => (window.__kxRunOneKey = gate?.showEntryGate(cover, close)));
}

function showConsent(step: ConsentStep): void {
  void import('./consent-gate').then(({ showConsentGate }) => showConsentGate(step), toldByCore);
}

export function installAccount(): void {
  publish({
    __odConsentTest: { show: () => showConsent('first-run'), CUR: CONSENT_VERSION },
    __kxRebindPhone: openRebindPhone,
    __kxForgotPw: openForgotPassword,
  });
  if (!isSignedIn()) {
    settleSpentSession().catch(() => undefined);
    coverApp();
  }
  const step = consentStep();
  if (step) showConsent(step);
}
