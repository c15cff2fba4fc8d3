import type { TrustedHTML, TrustedTypePolicyFactory } from 'trusted-types/lib/index.js';

/**
 * Markup that may be inserted into the page. Only the Markdown renderer creates it. Browsers with Trusted Types refuse plain
 * strings in its place; in others it is a string.
 */
export type SafeHtml = TrustedHTML;

const factory = (globalThis as { trustedTypes?: TrustedTypePolicyFactory }).trustedTypes;
const policy = factory?.createPolicy('kx-markdown', { createHTML: (markup) => markup });

/** Used only by `renderMarkdown`, which escapes all input. */
export function declareSafe(markup: string): SafeHtml {
  return policy?.createHTML(markup) ?? (markup as unknown as SafeHtml);
}
