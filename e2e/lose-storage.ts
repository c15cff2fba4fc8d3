import type { Page } from '@playwright/test';

/** The web view loses all that the page has stored; what the shell and the card have stays. No page of the app is open afterwards. */
export async function loseStorage(page: Page): Promise<void> {
  // A native shell would finish writing its backup, such as that of a sign-out. The simulated one ends with the page.
  await page.evaluate(() => window.Capacitor?.Plugins?.KestroNative?.getBackupBundle?.());
  // A running page would write some of it anew.
  await page.goto('/odalen/manifest.json');
  await page.evaluate(async () => {
    // What the stand-ins keep, and what was agreed to.
    const stays = /^(local-shell|unreliable-shell|od_|kestro_consent|kx_onboarded)/;
    for (const key of Object.keys(localStorage)) if (!stays.test(key)) localStorage.removeItem(key);
    const stores = (await indexedDB.databases()).filter(({ name }) => !stays.test(name!));
    await Promise.all(stores.map(({ name }) => new Promise((resolve) => (indexedDB.deleteDatabase(name!).onsuccess = resolve))));
    sessionStorage.clear();
    sessionStorage.setItem('signed-in-by-test', '1');
  });
}
