import type { Page } from '@playwright/test';

declare global {
  interface Window {
    tellIgnoredTap(control: string): void;
  }
}

/** Runs in the page: `double-tap.ts` stops the clicks of ignored taps before they reach the document. */
function watch(): void {
  // Before a test simulates the clock.
  const { setTimeout } = window;
  let heard: Event;
  const check = (event: Event) =>
    event === heard || window.tellIgnoredTap((event.target as Element).outerHTML.replace(/<!--.*?-->/g, '').slice(0, 120));
  addEventListener('click', (event) => setTimeout(check, 0, event), { capture: true });
  document.addEventListener('click', (event) => (heard = event), { capture: true });
}

/** The taps that the page ignores from now on. Call it before the page is opened. */
export async function ignoredTaps(page: Page): Promise<string[]> {
  const taps: string[] = [];
  await page.exposeFunction('tellIgnoredTap', (control: string) => void taps.push(control));
  await page.addInitScript(watch);
  return taps;
}
