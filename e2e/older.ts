import type { Page } from '@playwright/test';

/** Takes away the rule that hides older surfaces. With names, all but those containers stay hidden. */
export async function showOlder(page: Page, ...ids: string[]): Promise<void> {
  await page.evaluate((ids) => {
    const isRule = (rule: CSSRule) => rule instanceof CSSStyleRule && rule.selectorText === '.older' && rule.style.display === 'none';
    for (const sheet of document.styleSheets) {
      const found = [...sheet.cssRules].findIndex(isRule);
      if (found >= 0) sheet.deleteRule(found);
    }
    if (ids.length === 0) return;
    const others = document.head.appendChild(document.createElement('style'));
    others.textContent = `.older:not(#older, ${ids.map((id) => `#${id}`).join()}) { display: none !important; }`;
  }, ids);
}
