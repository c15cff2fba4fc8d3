/*
 * Runs the app inside the simulated native shell under two conditions: a server that answers
 * unknown addresses with the root page, and a status bar that covers the top of the page.
 * `putInShell` only registers a script for later page loads, so both tests call it before they
 * open the app.
 */
import { expect, test } from './site';

test('the app and the legal texts open inside a shell whose server sends the root page for each address without a file extension', async ({
  page, person,
}) => {
  // Other servers send it for missing files.
  const sendsRootPage = ({ pathname }: URL) => !pathname.includes('.') || pathname === '/gone/index.html';
  // Only page loads get the root page. A script or request without a dot in its path still goes to
  // the real server.
  await page.route(sendsRootPage, (route) =>
    route.request().isNavigationRequest() ? route.fulfill({ path: 'dist/index.html' }) : route.continue());
  await person.putInShell();
  await person.open('/');
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.waitForFunction(() => '__odOpenLegal' in window);
  await page.evaluate(() => window.__odOpenLegal('terms'));
  await page.frameLocator('.od-legal iframe').getByRole('link', { name: /隐私政策/ }).first().tap();
  await expect(page.getByRole('heading', { name: '隐私政策' })).toBeVisible();
  await page.goto('/gone');
  await expect(page.getByText('还没有录音')).toBeVisible();
});

test('where the phone’s status bar lies over the page, its white text has a dark ground, also over overlays', async ({ page, person }) => {
  const area = { x: 0, y: 0, width: 390, height: 48 };
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setSafeAreaInsetsOverride', { insets: { top: area.height } });
  await page.setContent('<body style="background: #1a1a2e">');
  // This strip of plain ground is the reference. The comparison at the end is byte for byte, so
  // one differing pixel fails it.
  const dark = await page.screenshot({ clip: area });
  await person.putInShell();
  await page.addInitScript(() => (window.Capacitor!.Plugins!.StatusBar = { setStyle: () => undefined }));
  await person.open('/odalen/app/?embed=android');
  await page.waitForFunction(() => '__odOpenLegal' in window);
  await page.evaluate(() => window.__odOpenLegal('terms'));
  await expect(page.getByRole('heading', { name: '用户协议' })).toBeVisible();
  expect(dark.equals(await page.screenshot({ clip: area }))).toBe(true);
  await devtools.detach();
});
