import type { Page } from '@playwright/test';

/** Makes the page believe that it is hidden, as in a pocket, or shown again. */
export const setHidden = (page: Page, hidden: boolean): Promise<void> => page.evaluate((value) => {
  Object.defineProperty(document, 'hidden', { value, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
}, hidden);
