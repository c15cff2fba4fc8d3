import { test as base, expect as baseExpect, type Page } from '@playwright/test';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Recording } from '../src/core/records/recording';
import { LocalService } from '../local/service';
import { builtOnce } from './built-once';
import { ignoredTaps } from './ignored-taps';
import { serve } from './serve';

/** Polls every 100 ms. Playwright's own pauses grow to a second, which adds up to minutes in a run of all tests. */
const poll: typeof baseExpect.poll = (ask, options) =>
  baseExpect.poll(ask, { intervals: [100], ...(typeof options === 'string' ? { message: options } : options) });

export const expect = new Proxy(baseExpect, { get: (all, name) => (name === 'poll' ? poll : Reflect.get(all, name)) });

export interface Site {
  service: LocalService;
  /** Where the built site is served. */
  origin: string;
}

let phones = 0;

export interface Person {
  phone: string;
  /** Opens the app as a signed-in user who has accepted the agreements and seen the welcome. */
  open(path?: string): Promise<void>;
  /** Signs in on another page. Call it before that page is opened. */
  signInOn(page: Page): Promise<void>;
  /** Simulates the native shell (`local/shell`) around the page. Call it before the page is opened. */
  putInShell(): Promise<unknown>;
  /** Opens the app inside the simulated shell. */
  openInShell(): Promise<void>;
  /** Adds finished recordings to the user's account. */
  has(...records: Partial<Recording>[]): void;
}

/** Leaves the app. Without scripts, it can neither reload itself in that moment nor ask: either could block the next test. */
async function leave(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Emulation.setScriptExecutionDisabled', { value: true });
  // A reload that has begun may replace the first attempt.
  await expect(() => page.goto('about:blank', { timeout: 2000 })).toPass({ timeout: 6000 });
  await devtools.detach();
}

/**
 * True for errors of scripts without an address. The one of a simulated clock may outlive its test. The app's own errors name a
 * file, or nothing at all.
 */
const isOfTests = ({ stack = '' }: Error) => stack.includes('at <anonymous>:') && !stack.includes('://');

/** Each worker has its own service, each test its own user and page. */
export const test = base.extend<{ person: Person; failOnPageErrors: void; printIgnoredTaps: void; fetchesAhead: boolean }, { site: Site }>({
  site: [
    async ({}, use) => {
      const service = new LocalService({ stepMs: 300 });
      const host = await serve(service);
      await use({ service, origin: host.origin });
      host.close();
    },
    // Otherwise, its start would count as time of the first test.
    { scope: 'worker', timeout: 60_000 },
  ],

  baseURL: async ({ site }, use) => use(site.origin),

  /** True if the page may prefetch screens. Most tests open few of them. */
  fetchesAhead: [false, { option: true }],

  page: async ({ page, fetchesAhead }, use) => {
    // All tests of a worker share one browser, and the test before may have left it offline.
    await page.context().setOffline(false);
    // Removes closed overlays at once. While they fade, users can't reach them, but locators would find them.
    await page.context().addInitScript(() => {
      const end = (sheet: HTMLElement) => sheet.dataset.kxOverlay === 'closing' && sheet.remove();
      const closing = new MutationObserver((changes) => changes.forEach(({ target }) => end(target as HTMLElement)));
      closing.observe(document, { subtree: true, attributeFilter: ['data-kx-overlay'] });
    });
    if (!fetchesAhead) await page.addInitScript(() => (window.requestIdleCallback = () => 0));
    await use(page);
    await leave(page).catch(() => undefined);
  },

  failOnPageErrors: [
    async ({ page }, use) => {
      const errors: string[] = [];
      page.on('pageerror', (error) => isOfTests(error) || errors.push(String(error)));
      await use();
      expect(errors, 'uncaught errors in the page').toEqual([]);
    },
    { auto: true },
  ],

  /** In a test, an ignored tap looks like a broken control. */
  printIgnoredTaps: [
    async ({ page }, use, info) => {
      const taps = await ignoredTaps(page);
      await use();
      if (info.status !== info.expectedStatus && taps.length > 0) await info.attach('ignored taps', { body: taps.join('\n') });
    },
    { auto: true },
  ],

  person: async ({ page, site }, use, info) => {
    const phone = `13${String(info.parallelIndex).padStart(3, '0')}${String(phones++).padStart(6, '0')}`;
    site.service.faults.clear();
    site.service.rateLimit.perMinute = Infinity;
    site.service.stepMs = 300;
    await use({
      phone,
      signInOn: (other) => signIn(other, site.service, phone),
      async open(path = '/odalen/app/') {
        await signIn(page, site.service, phone);
        await page.goto(path);
      },
      putInShell: async () => page.addInitScript({ content: await shellScript(info.project.outputDir) }),
      async openInShell() {
        await this.putInShell();
        await this.open('/odalen/app/?embed=android');
      },
      has(...records) {
        const account = site.service.store.account(phone);
        // With the same date, they are listed in this order. The page opens the first one by itself.
        const created_at = new Date().toISOString();
        for (const record of records) {
          const final = {
            id: `r${account.records.length + 1}`,
            title: '录音',
            created_at,
            duration_sec: 60,
            status: 'done',
            enrichment_status: 'done' as const,
            ...record,
          };
          account.records.push({ final });
        }
      },
    });
  },
});

/** The script of the simulated shell. */
async function shellScript(outputs: string): Promise<string> {
  const folder = await builtOnce(join(outputs, 'local-shell'), async (outDir) => (await import('vite')).build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: {
      outDir,
      emptyOutDir: true,
      minify: false,
      lib: { entry: 'local/shell/index.ts', formats: ['iife'], name: 'localShell', fileName: () => 'shell.js' },
    },
  }));
  return readFileSync(join(folder, 'shell.js'), 'utf8');
}

/** The entries in which the page stores a session. */
export const storedSession = (session: ReturnType<LocalService['store']['startSession']>) => ({
  kestro_access: session.access,
  kestro_access_exp: String(session.access_exp_sec),
  kestro_refresh: session.refresh,
  kestro_refresh_exp: String(session.refresh_exp_sec),
  kestro_user: JSON.stringify(session.user),
});

async function signIn(page: Page, service: LocalService, phone: string): Promise<void> {
  const session = service.store.startSession(service.store.account(phone));
  await page.addInitScript((stored) => {
    // Only before the first page: later ones use what the app itself has stored. Frames can't store anything.
    if (top !== self || sessionStorage.getItem('signed-in-by-test')) return;
    sessionStorage.setItem('signed-in-by-test', '1');
    for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  }, {
    ...storedSession(session),
    kestro_consent: '1',
    od_consent_v: '1.2',
    od_accepted_legal: JSON.stringify({ privacy: '1.7', terms: '1.4', at: Date.now() }),
    kx_entry: 'phone',
    kx_onboarded: '1',
    // Without an entry, they would count as a user of the version before this page.
    kx_first_user: '',
  });
}
