/*
 * Uncovers legacy surfaces by deleting the style rule that hides them; if ids are given, a new
 * rule hides the others again. A reload undoes both.
 */
import type { Page } from '@playwright/test';

/** Displays all legacy surfaces, or only those in the containers with these ids. */
export async function showLegacy(page: Page, ...ids: string[]): Promise<void> {
  await page.evaluate((ids) => {
    const isRule = (rule: CSSRule) => rule instanceof CSSStyleRule && rule.selectorText === '.legacy' && rule.style.display === 'none';
    for (const sheet of document.styleSheets) {
      const found = [...sheet.cssRules].findIndex(isRule);
      if (found >= 0) sheet.deleteRule(found);
    }
    if (ids.length === 0) return;
    const others = document.head.appendChild(document.createElement('style'));
    // The ids `a` and `b` give `.legacy:not(#legacy, #a, #b)`.
    others.textContent = `.legacy:not(#legacy, ${ids.map((id) => `#${id}`).join()}) { display: none !important; }`;
  }, ids);
}
