import type { TrustedHTML, TrustedTypePolicyFactory } from 'trusted-types/lib/index.js';

/**
 * Markup that may be put into the page. Only the Markdown renderer makes it; the page refuses any plain text in its
 * place. Where a browser has no trusted types it is a text in disguise.
 */
export type SafeHtml = TrustedHTML;

const factory = (globalThis as { trustedTypes?: TrustedTypePolicyFactory }).trustedTypes;
const policy = factory?.createPolicy('kx-markdown', { createHTML: (markup) => markup });

/** For `renderMarkdown` alone, which has escaped everything that it didn't write itself. */
export function declareSafe(markup: string): SafeHtml {
  return policy?.createHTML(markup) ?? (markup as unknown as SafeHtml);
}
