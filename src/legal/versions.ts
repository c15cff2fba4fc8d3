import { publish } from '../core';
import { compareVersions } from '../core/start/compare-versions';
import { loadTokens, loadJson, saveJson } from '../net';

/** The versions in the heads of the legal pages; a page and its number here change together. */
export const LEGAL_VERSIONS = { privacy: '1.7.1', terms: '1.4' };

/** Which versions the user has acknowledged, and when. */
interface AcceptedLegalRecord {
  privacy?: string;
  terms?: string;
  at?: number;
}

const ACCEPTED = 'od_accepted_legal';

export function acceptLegal(): void {
  saveJson(ACCEPTED, { ...LEGAL_VERSIONS, at: Date.now() } satisfies AcceptedLegalRecord);
}

/** True when either document has changed in substance since the user last acknowledged it. */
export function needsNotice(): boolean {
  const accepted = loadJson<AcceptedLegalRecord>(ACCEPTED);
  return !accepted || isNewer(LEGAL_VERSIONS.privacy, accepted.privacy) || isNewer(LEGAL_VERSIONS.terms, accepted.terms);
}

/** The third number of a version counts corrections, which nobody is told of. */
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
  const _show = () => void import('./notice').then(({ showLegalNotice }) => showLegalNotice());
  publish({ odLegal: { VERSIONS: LEGAL_VERSIONS, accept: acceptLegal, needsNotice, _show } });
  // Whoever is signed out passes the consent steps next, and those record the versions.
  setTimeout(() => {
    // An open consent dialog names the changes itself, and agreeing there covers them.
    if (loadTokens().access && needsNotice() && !document.getElementById('od-consent')) _show();
  }, 800);
}
