import { compareVersions } from '../core/start/compare-versions';
import { KestroAuth, loadItem, saveItem } from '../net';

/** The version of the agreement that the first-run dialog asks for. */
export const CONSENT_VERSION = '1.2';

const AGREED_VERSION = 'od_consent_v';

export type ConsentStep = 'first-run' | 'upgrade';

/** The consent that is required at start, if any. */
export function consentStep(): ConsentStep | undefined {
  if (!KestroAuth.hasConsent()) return 'first-run';
  const agreed = loadItem(AGREED_VERSION);
  // The user agreed in the sign-in form, or before versions were recorded.
  if (!agreed) noteAgreed();
  return agreed && compareVersions(agreed, CONSENT_VERSION) < 0 ? 'upgrade' : undefined;
}

export const noteAgreed = () => saveItem(AGREED_VERSION, CONSENT_VERSION);
