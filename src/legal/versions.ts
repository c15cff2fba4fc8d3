import { fetchAhead, publish } from '../core';
import { compareVersions } from '../core/start/compare-versions';
import { loadTokens, loadJson, saveJson } from '../net';

/** The current versions. They must match the version that is printed at the top of each page. */
export const LEGAL_VERSIONS = { privacy: '1.7', terms: '1.4' };

/** The versions that the user has acknowledged. */
interface AcceptedLegalRecord {
  privacy?: string;
  terms?: string;
  at?: number;
}

const ACCEPTED = 'od_accepted_legal';

export function acceptLegal(): void {
  saveJson(ACCEPTED, { ...LEGAL_VERSIONS, at: Date.now() } satisfies AcceptedLegalRecord);
}

/** True if either document has changed in substance since the user's last acknowledgement. */
export function needsNotice(): boolean {
  const accepted = loadJson<AcceptedLegalRecord>(ACCEPTED);
  return !accepted || isNewer(LEGAL_VERSIONS.privacy, accepted.privacy) || isNewer(LEGAL_VERSIONS.terms, accepted.terms);
}

/** Ignores the third number of a version, which counts corrections. */
function isNewer(current: string, accepted: string | undefined): boolean {
  const substance = (version: string | undefined) => String(version ?? '').split('.').slice(0, 2).join('.');
  return compareVersions(substance(current), substance(accepted)) > 0;
}

declare global {
  interface Window {
    odLegal: { VERSIONS: typeof LEGAL_VERSIONS; accept(): void; needsNotice(): boolean; _show(): void };
  }
}

export function installLegalVersions(): void {
  const _show = () => void fetchAhead(() => import('./notice')).then((notice) => notice?.showLegalNotice());
  publish({ odLegal: { VERSIONS: LEGAL_VERSIONS, accept: acceptLegal, needsNotice, _show } });
  // Without a session, the user is about to pass the consent dialog, which records the versions.
  setTimeout(() => {
    // An open consent dialog already mentions the changes.
    if (loadTokens().access && needsNotice() && !document.getElementById('od-consent')) _show();
  }, 800);
}
