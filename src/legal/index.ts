/*
 * The entry to the legal pages for other modules and, through a global, for scripts outside them.
 * The reader is imported dynamically, so it isn't loaded with this module.
 */
import { opener, publish } from '../core';
import type { LegalKind } from './documents';
import { installLegalVersions } from './versions';

export type { LegalKind } from './documents';
export { acceptLegal } from './versions';

declare global {
  interface Window {
    __odOpenLegal: typeof openLegal;
  }
}

/** Opens a legal page in the app's own reader. */
export const openLegal: (kind: LegalKind) => void = opener(() => import('./reader').then(({ showLegalReader }) => showLegalReader));

export function installLegal(): void {
  publish({ __odOpenLegal: openLegal });
  installLegalVersions();
}
