import type { Page } from '@playwright/test';
import { keepSilent } from './voice';

/** Waits until the device has a copy of all that was said in a running talk. The page's clock has to be installed. */
export async function talkCopied(page: Page): Promise<void> {
  // The last word is on its way through the microphone.
  await keepSilent(page, 300);
  // The copy follows every two seconds.
  await page.clock.runFor(2000);
  await page.evaluate(() => new Promise((resolve) => {
    const opening = indexedDB.open('od_unheard_speech');
    // What the page writes comes first.
    opening.onsuccess = () => (opening.result.transaction('speech', 'readwrite').oncomplete = resolve);
  }));
}
