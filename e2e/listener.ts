import type { Page } from '@playwright/test';

/**
 * Records what the page announces to screen readers (`said`), and what other live regions would read out as well (`beside`).
 * Call it before the page is opened.
 */
export async function listen(page: Page) {
  await page.addInitScript(() => {
    const heard = { said: [] as string[], beside: [] as string[] };
    const observe = (root: Node, hear: (change: MutationRecord) => void) =>
      new MutationObserver((changes) => changes.forEach(hear)).observe(root, { subtree: true, childList: true, characterData: true });
    const { attachShadow } = Element.prototype;
    Element.prototype.attachShadow = function (options) {
      const root = attachShadow.call(this, options);
      if (this.id === 'kx-said')
        observe(root, ({ addedNodes }) =>
          heard.said.push(...[...addedNodes].flatMap((lines) => [...(lines as Element).children]).map(({ textContent }) => textContent!)),
        );
      return root;
    };
    observe(document, ({ target }) => {
      const element = target instanceof Element ? target : target.parentElement;
      const live = element?.closest(':is([role=status], [role=log], [role=alert], [aria-live]):not([aria-live=off])');
      if (live?.checkVisibility()) heard.beside.push(live.textContent!);
    });
    Object.assign(window, { heard });
  });
  return () => page.evaluate(() => (window as unknown as { heard: { said: string[]; beside: string[] } }).heard);
}
