import { KestroAuth, loadTokens } from '../net';
import { showConsentGate } from './consent-gate';
import { showEntryGate } from './entry-gate';

/** Until the user has agreed and signed in, the gates cover the page. */
export function installAccount(): void {
  if (!loadTokens().access) showEntryGate();
  if (!KestroAuth.hasConsent()) showConsentGate();
}
