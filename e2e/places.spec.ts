/*
 * Each entry of `SEQUENCES` becomes one test. The loop at the end fills the account with
 * `RECORDINGS`, opens the app, and hands the sequence the page and a `Site` for delaying or
 * failing replies and for opening tabs. In the page, `noteHeadings` collects the headings of each
 * frame in `window.headings`, and `isShown` compares them with the expected title. A sequence that
 * moves from one recording to another therefore has to call `forgetHeadings` in between or name
 * the earlier titles in `before`.
 */
import type { Page } from '@playwright/test';
import type { Recording } from '../src/core/records/recording';
import { expect, test } from './site';
import { answerTo, gate, settle } from './timing';

// Taps, replies and reloads that overlap: the screen must show the recording that was opened last.

const minutes = (title: string): Partial<Recording> => ({ title, summary: `这是${title}的纪要。`, transcript: `${title}上说的话。` });

/** More recordings than the list's first page, which contains neither the talk nor the last ones. */
const RECORDINGS: Partial<Recording>[] = [
  { id: 'a', ...minutes('甲会') },
  { id: 'b', ...minutes('乙会'), todos: [{ title: '寄样品', due: '2020-01-01' }] },
  { id: 'talk', ...minutes('对谈'), metadata: { source: 'conversation' } },
  ...Array.from({ length: 110 }, (_, index) => ({ id: `r${index}`, ...minutes(`例会${index}`) })),
].map((record, index) => ({ ...record, created_at: new Date(Date.now() - index * 3_600_000).toISOString() }));

/** A recording beyond the list's first page. */
const FAR = 'r105';

/**
 * Built anew for each test, on that test's own service and browser context. A fault has to be set
 * before the step that sends the request.
 */
interface Site {
  /** Holds back the reply about this recording until the returned function is called. */
  hold(id: string): () => void;
  /** Lets requests to this path fail. */
  fails(path: string): void;
  /** Opens the app in another tab. */
  tab(): Promise<Page>;
}

type Sequence = (page: Page, site: Site) => Promise<unknown>;

const heading = (page: Page) => page.locator('.kx-zdt-dh h1');
/**
 * Without `exact`, 例会1 would also find 例会10 and 例会105.
 */
const row = (page: Page, title: string) => page.locator('.kx-rl-row').getByText(title, { exact: true });
const back = (page: Page) => page.locator('.kx-zdt-dh').getByRole('button', { name: '返回' }).tap();
/**
 * `evaluate` waits for a promise that its function returns. `void` drops it, so a sequence can go
 * on while the reply is held back.
 */
const open = (page: Page, id: string) => page.evaluate((of) => void window.__kxPending.open(of), id);
const go = (page: Page, view: string) => page.evaluate((to) => window.__kxNavigateTo(to), view);
const view = (page: Page) => page.locator('.phone-view.active');

/**
 * Expects the recording's minutes, and no title of another recording since the page was loaded or `forgetHeadings` was called,
 * except those in `before`.
 */
async function isShown(page: Page, title: string, before: string[] = []): Promise<void> {
  // The heading can appear before the reply, from what the list knows already. Only the minutes in
  // the next check show that the recording itself has arrived.
  await expect(heading(page)).toHaveText(title);
  await expect(page.locator('.kx-zdt-scr')).toContainText(`这是${title}的纪要。`);
  // Read after both waits, so that it covers the whole time until the minutes appeared. 录音详情 is
  // not the title of a recording here, so it may appear.
  const others = (await page.evaluate(() => [...window.headings])).filter((one) => ![title, '录音详情', ...before].includes(one));
  expect(others, 'shown in its place').toEqual([]);
}
const forgetHeadings = (page: Page) => page.evaluate(() => window.headings.clear());

async function backToList(page: Page): Promise<void> {
  await back(page);
  await expect(view(page)).toHaveAttribute('data-proto-state', 'rec');
  // Has to come after the list is shown: while the old heading is still visible, the next frame
  // would add it again.
  await forgetHeadings(page);
}

declare global {
  interface Window {
    headings: Set<string>;
  }
}

/** Collects the titles of all recordings that are shown, even for a single frame. */
function noteHeadings(): void {
  window.headings = new Set();
  const note = () => {
    // The second selector is for the list of drafts, whose head names its recording, as in “来自
    // 对谈”. Both count as headings.
    const shown = document.querySelector<HTMLElement>('.phone-view.active :is(.kx-zdt-dh h1, .confirm-head p)');
    // `offsetParent` is null for an element that isn't displayed, so a title in a hidden part of
    // the view doesn't count.
    if (shown?.offsetParent) window.headings.add(shown.textContent!.trim());
    requestAnimationFrame(note);
  };
  note();
}

const SEQUENCES: { [name: string]: Sequence } = {
  'a reload shows the same recording again, though it is far down the list and a tab shows another one': async (page, { hold, tab }) => {
    await open(page, FAR);
    await isShown(page, '例会105');
    // The cache is written a moment after the recording is shown.
    await page.waitForFunction(() => localStorage.getItem('kx_active_cache_v1')?.includes('例会105'));
    // Tabs share `localStorage`, so what this one stores about its own recording is also there for
    // the first page when it reloads.
    await open(await tab(), 'a');
    // Without the cached copy, the reloaded page depends on the reply that is held back next, and
    // the progress bar stays long enough to be checked.
    await page.evaluate(() => localStorage.removeItem('kx_active_cache_v1'));
    const answer = hold(FAR);
    await page.reload();
    await expect(page.getByRole('progressbar', { name: '正在打开录音' })).toBeVisible();
    // Checked while the reply is still held: until then, the page must not claim that no recording
    // is open.
    await expect(page.getByText('没有打开的录音')).toHaveCount(0);
    answer();
    await isShown(page, '例会105');
  },
  'a reload shows the same archived talk again, and the same list of its drafts': async (page) => {
    await open(page, 'talk');
    await isShown(page, '对谈');
    await page.reload();
    await isShown(page, '对谈');
    await go(page, 'confirm');
    await page.reload();
    await expect(view(page)).toContainText('来自 对谈');
    await expect(view(page)).toContainText('本次没有待确认的重要操作');
    // The reload has emptied the set, so this is the complete list of headings since then: no
    // other title came first, not even an empty one.
    expect(await page.evaluate(() => [...window.headings])).toEqual(['来自 对谈']);
  },
  'of two recordings that are tapped in a row, the last one is shown, even if its reply comes first': async (page, { hold }) => {
    const answer = hold('a');
    await row(page, '甲会').tap();
    // The reply is still held back, so this title can't come from it.
    await expect(heading(page)).toHaveText('甲会');
    await backToList(page);
    await row(page, '乙会').tap();
    await isShown(page, '乙会');
    answer();
    // A late reply that is ignored leaves no trace to wait for. So the page gets time to react to
    // it, and then the same check is made again.
    await settle(page);
    await isShown(page, '乙会');
    await backToList(page);
    const answerFirst = hold('r0');
    // Both clicks run in one task of the page, closer together than two taps from the test could
    // be. 例会0 may be seen briefly, so the checks below allow it.
    await page.evaluate(() =>
      document.querySelectorAll<HTMLElement>('.kx-rl-row:is([data-id="r0"], [data-id="r1"])').forEach((one) => one.click()),
    );
    await isShown(page, '例会1', ['例会0']);
    answerFirst();
    await settle(page);
    await isShown(page, '例会1', ['例会0']);
  },
  'a recording opens while the minutes of the previous one are generated again': async (page, { hold }) => {
    await row(page, '甲会').tap();
    // `hold` puts `records/` before its argument, so the first one holds back the reply to the
    // request for new minutes, not the recording itself.
    const [makeAgain, answer] = [hold('a/reprocess'), hold('b')];
    // Starts to listen before the tap, so the response can't be missed.
    const made = page.waitForResponse('**/reprocess');
    await page.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '重试生成' }).tap();
    await backToList(page);
    await row(page, '乙会').tap();
    makeAgain();
    // The new minutes of 甲会 have to arrive while 乙会 is still loading. Releasing both replies at
    // once would leave their order to chance.
    await made;
    answer();
    await isShown(page, '乙会');
  },
  'after deleting a talk, the list of talks is shown, and “forward” doesn’t lead to the deleted one': async (page) => {
    // Makes the list of talks the place before the talk, which is where the deletion has to lead
    // back to.
    await go(page, 'talk-records');
    await open(page, 'talk');
    await isShown(page, '对谈');
    await page.getByRole('button', { name: '更多' }).tap();
    await page.getByRole('button', { name: '删除录音' }).tap();
    // 删除 is also part of 删除录音, hence `exact`.
    await page.getByRole('button', { name: '删除', exact: true }).tap();
    await expect(view(page)).toHaveAttribute('data-proto-state', 'talk-records');
    // If the deleted talk were still the next entry of the history, this would open it again.
    await page.evaluate(() => history.forward());
    await settle(page);
    await expect(view(page)).toHaveAttribute('data-proto-state', 'talk-records');
    expect(await page.evaluate(() => window.__kx_app.activeId)).toBeNull();
  },
  'two steps back from the recording of a todo lead to the talk that was open before': async (page) => {
    await open(page, 'talk');
    await isShown(page, '对谈');
    await go(page, 'todohub');
    await page.getByText('寄样品').tap();
    await page.getByRole('button', { name: '查看来源' }).tap();
    await isShown(page, '乙会', ['对谈']);
    await back(page);
    await expect(view(page)).toContainText('寄样品');
    // Both titles have been seen by now. Clearing them lets the last check prove that 乙会 doesn't
    // appear again on the way back to the talk.
    await forgetHeadings(page);
    await page.goBack();
    await isShown(page, '对谈');
  },
  'after a recording that can’t be opened, the previous one is shown again, on the same tab': async (page, { fails }) => {
    await row(page, '甲会').tap();
    // Leaves the tab that a recording opens with, so that the checks below can tell a restored tab
    // from a fresh start.
    await page.getByRole('tab', { name: '问答' }).tap();
    fails('records/b');
    await open(page, 'b');
    await expect(view(page)).toContainText('这条录音没能打开');
    // The view of the failure still names the recording that was asked for, not the previous one.
    await expect(heading(page)).toHaveText('乙会');
    await back(page);
    await expect(page.getByRole('tab', { name: '问答', selected: true })).toBeVisible();
    await expect(heading(page)).toHaveText('甲会');
    // The page leaves a recording that no longer exists by itself.
    const notFound = answerTo(page, /records\/gone/);
    // No recording has this id. Unlike after the failure above, nothing taps “back” here.
    await open(page, 'gone');
    await notFound;
    await settle(page);
    await expect(page.getByRole('tab', { name: '问答', selected: true })).toBeVisible();
    await expect(heading(page)).toHaveText('甲会');
  },
  'a recording that couldn’t be opened without a network opens once the network is back': async (page) => {
    await page.context().setOffline(true);
    await row(page, '乙会').tap();
    await expect(view(page)).toContainText('这条录音没能打开');
    await page.context().setOffline(false);
    // Nothing is tapped after the network returns: the page has to try again by itself.
    await isShown(page, '乙会');
  },
  'when another user signs in in another tab, the page starts anew with the list of recordings': async (page, { tab }) => {
    await open(page, 'a');
    await isShown(page, '甲会');
    const other = await tab();
    const reloaded = page.waitForEvent('load');
    // The browser reports a change of `localStorage` only to the other tabs, so it has to be made
    // in the second tab for the first to hear of it.
    await other.evaluate(() =>
      localStorage.setItem('kestro_user', JSON.stringify({ ...window.KestroAuth.getUser(), id: 'somebody else' })),
    );
    await reloaded;
    await expect(row(page, '乙会')).toBeVisible();
    // Once a recording has been loaded after the restart, the check that follows shows that it
    // didn't take the place of the list.
    await page.waitForFunction(() => window.__kx_app.activeRecord);
    await expect(view(page)).toHaveAttribute('data-proto-state', 'rec');
  },
  'one tap on “back” is one step, even if the browser takes more than a second for it': async (page) => {
    await go(page, 'agent');
    await open(page, 'a');
    await isShown(page, '甲会');
    await page.clock.install();
    await page.evaluate(() => {
      // `back` needs `history` as its `this`; called without it, the browser throws an error.
      const step = history.back.bind(history);
      history.back = () => void setTimeout(step, 1200);
    });
    await back(page);
    // The delayed step comes after 1200 ms. The rest of the three seconds gives timers of the page
    // the chance to fire too: a second step back would go past `agent`.
    await page.clock.runFor(3000);
    await settle(page);
    await expect(view(page)).toHaveAttribute('data-proto-state', 'agent');
  },
  'when a notification starts the app, its recording opens, though it is far down the list; so does that of a later one': async (page) => {
    // Set before the app's own scripts run, so it is already waiting when they start.
    await page.addInitScript((id) => (window.__recOpenPending = id), FAR);
    await page.goto('/odalen/app/?cold');
    await isShown(page, '例会105');
    // This time the app is running, and has to notice the value without a reload.
    await page.evaluate(() => (window.__recOpenPending = 'a'));
    await isShown(page, '甲会', ['例会105']);
  },
  'a dialog stays open when the recording of the view beneath it arrives': async (page, { hold }) => {
    const answer = hold('b');
    await page.evaluate(() => void window.__kx_app._switchTo('confirm', 'b'));
    await expect(page.getByRole('progressbar', { name: '正在打开录音' })).toBeVisible();
    await page.evaluate(() => window.kxConfirmDialog({ title: '删除？' }));
    // The reply fills the view beneath while the dialog is open, which must not close it.
    answer();
    await settle(page);
    await expect(page.getByRole('dialog', { name: '删除？' })).toBeVisible();
    await expect(view(page)).toContainText('来自 乙会');
  },
  'the drafts of a recording never appear for a moment under the title of the next one': async (page) => {
    await page.evaluate(() => void window.__kx_app._switchTo('confirm', 'a'));
    await expect(view(page)).toContainText('本次没有待确认的重要操作');
    await go(page, 'rec');
    // Switches and reads in one task, before a reply or a frame can come in between. Thus it sees
    // what the first frame would show.
    expect(await page.evaluate(() => {
      window.__kx_app._switchTo('confirm', 'b');
      // Only white space may follow the title, so any text left over from the drafts of 甲会 makes
      // this fail.
      return document.querySelector('.phone-view.active')!.textContent;
    })).toMatch(/来自 乙会\s*$/);
  },
  'with an update dialog over an open sheet, “back” closes the sheet and keeps the view': async (page) => {
    await go(page, 'me');
    await page.getByText('关于Halvane').tap();
    await expect(page.getByRole('dialog', { name: '关于Halvane' })).toBeVisible();
    // Stands in for the Android shell, with a plugin that reports a newer version, so that the
    // check for updates opens its dialog in the browser.
    await page.evaluate(() => {
      Object.assign(window, {
        KestroNative: { isAndroid: true },
        Capacitor: { Plugins: { KestroNative: { checkUpdate: async () => ({ needsUpdate: true, latest: '9.9.9' }) } } },
      });
      void window.__kxOtaRunCheck();
    });
    await expect(page.getByRole('dialog', { name: '发现新版本' })).toBeVisible();
    await page.evaluate(() => history.back());
    // A sheet beneath another dialog may be hidden from assistive technology. Without
    // `includeHidden`, the count could be zero though the sheet is still open.
    await expect(page.getByRole('dialog', { name: '关于Halvane', includeHidden: true })).toHaveCount(0);
    await expect(view(page)).toHaveAttribute('data-proto-state', 'me');
  },
  'when a script ends the display of progress, the minutes of the recording that it names are shown': async (page) => {
    await open(page, 'a');
    await isShown(page, '甲会');
    await page.evaluate(() => {
      window.__kxZdtGen.start();
      // Names another recording than the open one, so the page can't pass by just drawing 甲会
      // again.
      void window.__kxZdtGen.done('b');
    });
    await expect(heading(page)).toHaveText('乙会');
    await expect(view(page)).toContainText('这是乙会的纪要。');
  },
  'a legal page opens over another one, and one step back returns to the recordings': async (page) => {
    // The second page opens without closing the first. The single step back after the loop has to
    // remove both, so it expects no dialog at all.
    for (const [kind, title] of [['privacy', '隐私政策'], ['terms', '用户协议']] as const) {
      await page.evaluate((name) => window.__odOpenLegal(name), kind);
      await expect(page.getByRole('dialog', { name: title })).toBeVisible();
    }
    await page.evaluate(() => history.back());
    await expect(page.getByRole('dialog')).toHaveCount(0);
    await expect(view(page)).toHaveAttribute('data-proto-state', 'rec');
  },
};

for (const [name, sequence] of Object.entries(SEQUENCES)) {
  test(name, async ({ page, person, site, context }) => {
    // Added before the app is opened, so that the very first frames are watched too.
    await page.addInitScript(noteHeadings);
    person.has(...RECORDINGS);
    await person.open();
    await expect(row(page, '甲会')).toBeVisible();
    // The list can be visible before the app has all its functions. Sequences that delete or
    // switch at once need them.
    await page.waitForFunction(() => 'deleteRecord' in window.__kx_app);
    await sequence(page, {
      hold(id) {
        // Each call has its own gate, so a sequence can release several replies in the order it
        // wants.
        const line = gate();
        site.service.faults.add({ path: `records/${id}`, until: line.opened });
        return line.open;
      },
      fails: (path) => site.service.faults.add({ path, status: 503 }),
      async tab() {
        // A page of the same context shares the storage and the sign-in with the first one.
        const other = await context.newPage();
        await other.goto('/odalen/app/');
        await other.waitForFunction(() => '__kxPending' in window);
        return other;
      },
    });
  });
}
