/*
 * Drives the whole app in a browser through failing networks, missing scripts, sign-out, reloads
 * and every kind of "back", and checks which view is active and what it shows. Most tests first
 * give a person recordings, then open the app, then disturb it, either with a fault at the
 * simulated service or with a route that stops a script file. The order matters: a fault or route
 * that is set too early would break the start instead of the step under test. Positive checks
 * mostly wait by polling. Checks that something did not happen often let the page settle first,
 * since they would otherwise pass before a late reply or navigation arrives.
 */
import type { Page } from '@playwright/test';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { frames, gate, settle } from './timing';

/**
 * Runs inside the page, through `page.evaluate`, so it may use nothing from this module. Returns
 * undefined while no view is active, which the polls treat as "not yet".
 */
const activeView = () => document.querySelector<HTMLElement>('.phone-view.active')?.dataset.protoState;

/**
 * Limited to the list, because an open recording can show the same title elsewhere. The locator is
 * looked up anew at each use, so it stays valid after a reload.
 */
const row = (page: Page) => page.locator('.phone-rec-list').getByText('周一例会');

/** The local shell passes this key on as the phone's back key. */
const BACK_KEY = 'F2';

test('a start without a network shows the cached list and the recording that was open last', async ({ page, person, site }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' }, { title: '客户访谈' });
  await person.open();
  await row(page).tap();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  const list = page.locator('.phone-rec-list');
  // The text of rows that aren't painted yet would be missing.
  await expect(list).toContainText('客户访谈', { useInnerText: true });
  // The baseline for the start without a network: further down, the offline list has to reach
  // exactly this text, so a row that lacks a word or has an extra one fails the test.
  const online = await list.innerText();
  // The cache is written a moment after the recording is shown.
  await page.waitForFunction(() => localStorage.getItem('kx_active_cache_v1')?.includes('讨论了发布安排'));

  site.service.faults.add({ path: '*', drop: 'request' });
  await page.goto('/odalen/app/');
  await expect(page.getByText('离线模式 · 显示已缓存记录')).toBeVisible();
  await expect.poll(() => list.innerText()).toBe(online);
  await row(page).tap();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
});

test('after a first start offline, the user can record, and the list loads once the network is back', async ({ page, person, site }) => {
  person.has({ title: '周一例会' });
  site.service.faults.add({ path: '*', drop: 'request' });
  await person.open();
  // The person has a recording that can't be loaded here, so this accepts whatever the list says
  // in its place, as long as it isn't blank.
  await expect(page.locator('.phone-rec-list')).not.toBeEmpty();
  await expect(page.getByRole('button', { name: '开始录音' }).first()).toBeEnabled();
  // The network comes back while another tab is shown, and no `online` event is dispatched. Going
  // back to the recordings is the one thing the user does before the row is expected.
  await page.getByRole('button', { name: 'AI 助手' }).tap();
  site.service.faults.clear();
  await page.locator('.phone-bottombar').getByRole('button', { name: '录音' }).tap();
  await expect(row(page)).toBeVisible();
});

test('a screen and messages that failed to load are loaded when the network is back', async ({ page, person, site }) => {
  person.has({ title: '周一例会' });
  await person.open();
  await expect(row(page)).toBeVisible();
  site.service.faults.add({ path: '*', drop: 'request' });
  // The faults are at the service, so the browser never notices an outage and the event has to be
  // dispatched by hand. The faults are cleared first, as the reads that the event causes would
  // otherwise fail again.
  const isBack = async () => {
    site.service.faults.clear();
    await page.evaluate(() => window.dispatchEvent(new Event('online')));
  };
  await page.evaluate(() => window.__kxNavigateTo('vocab'));
  await expect(page.getByText('词库没有加载出来')).toBeVisible();
  await page.evaluate(() => window.__kx_app.openMessages());
  await expect(page.getByText('加载失败 · 点击重试')).toBeVisible();
  // Added after the list was loaded, so the row at the end of the test can't come from the earlier
  // reading.
  person.has({ title: '客户访谈' });
  await isBack();
  await expect(page.getByText('1 条未读')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(page.getByPlaceholder('输入一个术语')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  await expect(page.getByText('客户访谈')).toBeVisible();
});

test('after an outage, what failed to load is read again within a minute; in a hidden page, once it is shown', async ({ page, person, site }) => {
  // Installed before the page opens, so that the timers which the page sets from its start on
  // follow this clock.
  await page.clock.install();
  person.has({ title: '周一例会' });
  const outage = () => site.service.faults.add({ path: '*', status: 503 });
  // Waits for the response before moving the clock, or a quick one could be missed. A reply with
  // status 503 counts as well, so this also works during the outage. Once the count of unread
  // messages has been asked for, the minute's work has begun, and settling lets the rest of it
  // finish.
  const nextMinute = async () => {
    const counted = page.waitForResponse(/unread-count/);
    await page.clock.runFor(60_000);
    await counted;
    await settle(page);
  };
  outage();
  await person.open();
  await expect(page.getByText('录音库暂时无法加载')).toBeVisible();
  await nextMinute();
  site.service.faults.clear();
  await nextMinute();
  await expect(row(page)).toBeVisible();

  // A second outage, this time with a list on the screen. One minute passes in it before the page
  // is hidden, so that there is a failed reading to make up for.
  outage();
  await nextMinute();
  await setHidden(page, true);
  site.service.faults.clear();
  const reads: string[] = [];
  // Collects from here on, so the readings before the page was hidden don't count.
  page.on('request', (request) => request.url().includes('/records') && reads.push(request.url()));
  await nextMinute();
  expect(reads).toEqual([]);
  await setHidden(page, false);
  await expect.poll(() => reads).not.toEqual([]);
  await settle(page);
  // Empties the array that the listener keeps adding to. The minute after it must stay without a
  // reading of the list: the repetition ends once a reading has succeeded.
  reads.length = 0;
  await nextMinute();
  expect(reads).toEqual([]);
});

test('a page whose first script fails to load reloads itself, from the second time on after a longer pause', async ({ page, person }) => {
  person.has({ title: '周一例会' });
  // Requests 1 to 3 are aborted and the fourth goes through. That makes three reloads, hence three
  // noted pauses: the first of 3000 ms and two later ones. Both this count and the pauses are kept
  // outside the page, because a reload would reset them there.
  let asked = 0;
  await page.route('**/app-*.js', (route) => (++asked > 3 ? route.continue() : route.abort()));
  const pauses: number[] = [];
  await page.exposeFunction('notePause', (ms: number) => void pauses.push(ms));
  // Replaces the timer in each newly loaded document. Until the app exists, a timer of 3 seconds
  // or more is reported to the test and runs as soon as the report is answered, so the test
  // needn't sit through the pauses. Shorter timers, and those set once the app exists, run
  // normally. A noted timer returns no id, so it can't be cancelled.
  await page.addInitScript(() => {
    const wait = setTimeout;
    const noted = (run: () => void, ms: number) => {
      if (window.__kx_app || ms < 3000) return wait(run, ms);
      return void (window as unknown as { notePause(ms: number): Promise<void> }).notePause(ms).then(run);
    };
    Object.assign(window, { setTimeout: noted });
  });
  await person.open();
  await expect(row(page)).toBeVisible();
  const [first, ...later] = pauses;
  expect([first, later.length]).toEqual([3000, 2]);
  expect(Math.min(...later)).toBeGreaterThanOrEqual(10_000);
});

test('if the script of the other features fails to load, it is fetched again without asking the user', async ({ page, person }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' });
  // Aborts the first request and lets the second pass. Reaching 2 without a tap shows that the
  // page has asked again by itself.
  let lost = 0;
  await page.route('**/later-*.js', (route) => (++lost > 1 ? route.continue() : route.abort()));
  await person.open();
  await expect.poll(() => lost).toBe(2);
  await row(page).tap();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
});

test('a feature whose file never arrives doesn’t stop the next ones', async ({ page, person }) => {
  // The handler neither continues nor aborts, so the request stays pending and the page gets no
  // error it could react to. The global that is awaited below has to appear nevertheless.
  await page.route(/\/legal-[\w-]{7}\.js/, () => undefined);
  await person.open();
  await expect.poll(() => page.evaluate(() => '__kxMountOverlay' in window)).toBe(true);
});

test('a feature whose file throws an error doesn’t stop the others', async ({ page, person }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' });
  // Keeps the real file behind the `throw`. Its imports and exports are still valid, so the module
  // links as usual, and the error comes only when it is run.
  await page.route(/\/memory-[\w-]{7}\.js/, async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: `throw new Error('broken');${await response.text()}` });
  });
  // Stands in for the browser's `reportError` before any script of the page runs. The test reads
  // the list at its end, to see that the error was passed on and not swallowed.
  await page.addInitScript(() => {
    const reported: string[] = [];
    Object.assign(window, { reported, reportError: (error: Error) => reported.push(error.message) });
  });
  await person.open();
  await row(page).tap();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('chat'));
  await page.getByLabel('问点什么').fill('你好');
  await page.getByRole('button', { name: '发送' }).tap();
  await expect(page.locator('.kx-chat-asst[aria-busy=false]')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  await expect(page.getByLabel('搜索录音')).toBeVisible();
  await expect.poll(() => page.evaluate('reported')).toContain('broken');
  await expect(page.getByRole('button', { name: '重新打开' })).toBeHidden();
});

// The module is evaluated once, so `told` and `line` outlive the visits. Visit 1 takes the empty
// text and throws. Visit 2 takes the second text, marks the line as awaited because one text is
// left, and adds the listener whose rejection nobody handles. Visit 3 takes the last text, and the
// mark is removed.
test('a screen that throws an error while it is drawn, or later while it loads, offers a retry', async ({ page, person }) => {
  // The first visit throws while the screen is drawn, the second one while it loads, the third one works.
  await page.route(/\/records-[\w-]{7}\.js/, (route) => route.fulfill({
    contentType: 'text/javascript',
    body: `const told = ['', '正在生成…', '三条记录'];
      const line = document.createElement('p');
      line.role = 'status';
      export function enter({ view }) {
        line.textContent = told.shift();
        if (!line.textContent) throw new Error('broken');
        line.toggleAttribute('data-awaited', told.length > 0);
        view.append(line);
        addEventListener('loading-fails', () => Promise.reject(new Error('broken')));
      }`,
    }),
  );
  // Keeps the browser from logging the deliberate errors as uncaught. Other listeners for these
  // events are still called, so the page can notice the failure.
  await page.addInitScript(() =>
    ['error', 'unhandledrejection'].forEach((name) => addEventListener(name, (event) => event.preventDefault())),
  );
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('talk-records'));
  const notice = page.getByText('这个页面没能显示');
  const retry = page.getByRole('button', { name: '重试' });
  const screen = page.locator('.phone-view.active');
  await expect(notice).toBeVisible();
  // The screen's own header, which has a back button, is missing too.
  await expect(page.getByRole('button', { name: '返回' })).toBeVisible();
  await retry.tap();
  await expect(screen.getByText('正在生成…')).toBeVisible();
  // Rejects a promise long after `enter` has returned, so a `try` around that call couldn't catch
  // it.
  await page.evaluate(() => dispatchEvent(new Event('loading-fails')));
  await expect(notice).toBeVisible();
  await retry.tap();
  await expect(screen.getByText('三条记录')).toBeVisible();
  await expect(notice).toBeHidden();
});

// The second case has status 200, so looking at the status alone doesn't reveal the failure; the
// body has to be checked too.
for (const [reply, fault] of Object.entries({
  'an error': { status: 500, body: '{"ok":false,"error":{"code":"INTERNAL","message":"x"}}' },
  'an empty body': { status: 200, body: '' },
})) {
  test(`if the service returns ${reply}, the shown list and its cache stay`, async ({ page, person, site }) => {
    person.has({ title: '周一例会' });
    await person.open();
    await expect(row(page)).toBeVisible();
    site.service.faults.add({ path: 'records', ...fault });
    await page.evaluate(() => window.__kx_app.loadList());
    await expect(row(page)).toBeVisible();
    // The fault is still in place after this navigation, so the row can only come from what the
    // browser has stored.
    await page.goto('/odalen/app/');
    await expect(row(page)).toBeVisible();
  });
}

test('if a script is missing during a recording, the page isn’t reloaded, not even after the recording', async ({ page, person }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.locator('.phone-recbtn').tap();
  // Matches from two to nine seconds, so the recording is really under way before the scripts are
  // cut off.
  await expect(page.locator('.phone-rectimer')).toHaveText(/:0[2-9]$/);
  await page.route(/assets.*js/, (route) => route.abort());
  await page.evaluate(() => window.__kxNavigateTo('agent'));
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(page.locator('#kx-toast')).toHaveText('录音或播放结束后再试');
  // The files can be fetched again before the recording ends. A reload that had merely been put
  // off would now work, and would be counted below.
  await page.unrouteAll();
  let reloads = 0;
  page.on('load', () => reloads++);
  await page.evaluate(() => window.__kx_app._stopRecord());
  // Waiting for the minutes gives such a late reload time to happen. The message needs only to be
  // in the document, not visible.
  await expect(page.getByText('纪要已生成 · 查看')).toBeAttached();
  expect(reloads).toBe(0);
});

test('a screen or a sheet whose code can’t be fetched tells so once', async ({ page, person }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  // The code for overlays has to be there before the files are blocked, as the dialog below is
  // expected to open and tell of the failure itself.
  await page.waitForFunction(() => '__kxMountOverlay' in window);
  await page.route(/assets.*js/, (route) => route.abort());
  await page.getByRole('button', { name: '我的' }).tap();
  await expect(page.getByText('这个页面没有加载出来')).toBeVisible();
  await settle(page);
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await page.getByRole('button', { name: '录音', exact: true }).tap();
  await page.getByRole('button', { name: '消息中心' }).tap();
  await expect(page.getByRole('dialog')).toContainText('这部分没有加载出来');
  // The dialog has already told of the failure, so no toast may repeat it. `count` looks once,
  // without waiting for a toast to vanish.
  expect(await page.locator('#kx-toast.show').count()).toBe(0);
});

test('a screen whose code is still on its way can be left with the back button', async ({ page, person }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  // Holds back the files that are requested from here on until `line.open()`, so both visits to
  // the screen meet code that hasn't arrived.
  const line = gate();
  await page.route(/assets.*js/, async (route) => {
    await line.opened;
    await route.continue();
  });
  const back = page.getByRole('button', { name: '返回' });
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await back.tap();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await expect(back).toBeVisible();
  line.open();
  await expect(page.getByRole('heading', { name: '待办中心' })).toBeVisible();
  // The waiting screen has a back button of its own. It has to be gone when the real header
  // arrives, or there would be two.
  await expect(back).toHaveCount(1);
});

test('opening a recording that no longer exists keeps the one that is open', async ({ page, person }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' });
  await person.open();
  // A recording is opened without a tap after the start. Without waiting for it, there would be
  // nothing that the failing call could wrongly replace.
  await page.waitForFunction(() => window.__kx_app.activeRecord);
  const opened = await page.evaluate(async () => {
    await window.__kx_app.setActive('gone');
    return [window.__kx_app.activeId, window.__kx_app.activeRecord?.title];
  });
  expect(opened).toEqual(['r1', '周一例会']);
});

test('signing out clears the screens and the storage, and late replies don’t fill them again', async ({ page, person, site }) => {
  person.has({ title: '周一例会' });
  await person.open();
  await expect(row(page)).toBeVisible();
  await page.waitForFunction(() => localStorage.getItem('kx_active_cache_v1'));
  // Visited once so that it has content; otherwise the check for an empty screen at the end would
  // prove nothing.
  const assistant = page.locator('[data-proto-state="agent"]');
  await page.getByRole('button', { name: 'AI 助手' }).tap();
  await expect(assistant).toContainText('今日待处理');
  await page.locator('.phone-bottombar').getByRole('button', { name: '录音' }).tap();
  const replies = gate();
  const sent = site.service.faults.add({ path: 'records*', until: replies.opened }).hit;
  // Not awaited here: the replies are held back until after the sign-out, so waiting would block
  // the test for good. Awaiting `sent` instead makes sure that a request is under way when the
  // user signs out.
  const reads = page.evaluate(() => Promise.all([window.__kx_app.loadList(), window.__kx_app.setActive('r1')]));
  await sent;
  await page.evaluate(() => window.KestroAuth.logout());
  replies.open();
  await reads;
  await settle(page);
  // Searches the whole storage as one string, so a leftover under an unexpected key is found as
  // well.
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('周一例会');
  await expect(row(page)).toHaveCount(0);
  await expect(assistant).toHaveText('');
});

test('a reload shows the open recording again, a new start the list', async ({ page, person }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' });
  await person.open();
  await row(page).tap();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
  await page.reload();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
  // A navigation to another address instead of a reload. The tab stays the same and keeps its
  // session storage, so the app can't rely on that being empty at a new start.
  await page.goto('/odalen/app/?again');
  await expect(row(page)).toBeVisible();
  await settle(page);
  expect(await page.evaluate(activeView)).toBe('rec');
});

test('after a reload, “back” still leads through the earlier views, and from the first one out of the app', async ({ page, person }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' });
  // Puts a page before the app into the tab's history, so that leaving the app by "back" has
  // somewhere to lead.
  await page.goto('/odalen/legal/terms');
  await person.open();
  await row(page).tap();
  await expect.poll(() => page.evaluate(activeView)).toBe('summary');
  await page.reload();
  await expect(page.getByText('讨论了发布安排')).toBeVisible();
  await page.goBack();
  await expect.poll(() => page.evaluate(activeView)).toBe('rec');
  // A reload doesn't return to this view.
  await page.evaluate(() => window.__kxNavigateTo('pendev'));
  await page.reload();
  await expect(row(page)).toBeVisible();
  // One step has to be enough, although the view that was left by the reload came after the list.
  // An entry that remained for it would keep the user inside the app.
  await page.evaluate(() => history.back());
  await expect(page).toHaveURL(/legal\/terms/);
});

test('after a reload with a legal page open, one step back leaves the app', async ({ page, person }) => {
  await page.goto('/odalen/legal/terms');
  await person.open();
  await page.waitForFunction(() => '__odOpenLegal' in window);
  await page.evaluate(() => window.__odOpenLegal('privacy'));
  await expect(page.getByRole('dialog')).toBeVisible();
  await page.reload();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.evaluate(() => history.back());
  await expect(page).toHaveURL(/legal\/terms/);
});

test('the phone’s back key leads to the parent view, then to the recordings, then out of the app', async ({ page, person }) => {
  const shell: string[] = [];
  page.on('console', (message) => shell.push(message.text()));
  await person.openInShell();
  await page.waitForFunction(() => window.__kxNavigateTo);
  // Polls, since the view may change only after the key press has been handled.
  const back = async (expected: string) => {
    await page.keyboard.press(BACK_KEY);
    await expect.poll(() => page.evaluate(activeView)).toBe(expected);
  };
  await page.evaluate(() => window.__kxNavigateTo('person'));
  await back('memory');
  await back('rec');
  await page.evaluate(() => window.__kxNavigateTo('chat'));
  await back('agent');
  // The view is the same before and after this press, so the poll passes at once. The proof that
  // the key closed the dialog is the count of dialogs after it.
  await page.evaluate(() => window.kxConfirmDialog({ title: '删除？' }));
  await back('agent');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await back('rec');
  await page.keyboard.press(BACK_KEY);
  await expect.poll(() => shell).toContain('shell: app moved to the background');
});

test('inside the shell, five quick taps into the top left corner show its diagnostics', async ({ page, person }) => {
  const said: string[] = [];
  // A native dialog blocks the page until it is answered, so each is accepted right away and its
  // text kept for the checks.
  page.on('dialog', (dialog) => {
    said.push(dialog.message());
    void dialog.accept();
  });
  await person.openInShell();
  await expect(page.locator('#kestro-version-badge')).toHaveText(/^APK v.+H5 v/);
  // Clicks by a script, for example for the back key, have no position and don't count.
  await page.evaluate(() => Array.from({ length: 5 }, () => document.querySelector<HTMLElement>('.phone-bottombar button')!.click()));
  // On the list of recordings, a button is in that corner.
  await page.getByRole('button', { name: '我的' }).tap();
  await expect.poll(() => page.evaluate(activeView)).toBe('me');
  // Taps elsewhere in between reset the count.
  for (const x of [20, 20, 20, 200, 20, 20, 20, 200]) await page.touchscreen.tap(x, 20);
  // The eight taps make runs of three in the corner, each ended by a tap at x = 200. Without the
  // reset they would add up to six, enough for the diagnostics.
  expect(await page.evaluate(activeView)).toBe('me');
  expect(said).toEqual([]);
  for (let tap = 0; tap < 5; tap++) await page.touchscreen.tap(20, 20);
  await expect.poll(() => said).toEqual([expect.stringContaining('KestroNative methods: vibrate')]);
  // On other screens, the back button is in that corner.
  await page.evaluate(() => window.__kxNavigateTo('vocab'));
  await expect.poll(() => page.evaluate(activeView)).toBe('vocab');
  // The tap at x = 200 ends any earlier count. Six taps in the corner follow, more than the five
  // that were enough before, yet they may only lead back: `said` keeps its single message.
  for (const x of [200, 20, 20, 20, 20, 20, 20]) await page.touchscreen.tap(x, 20);
  await expect.poll(() => page.evaluate(activeView)).toBe('me');
  expect(said).toHaveLength(1);
});

test('the browser’s back button closes an overlay before it leaves the view or the app', async ({ page, person }) => {
  // With a `CloseWatcher`, the browser closes overlays by itself.
  await page.addInitScript(() => delete window.CloseWatcher);
  await person.open();
  await page.locator('#kx-top-search').tap();
  await expect(page.getByRole('dialog')).toBeVisible();
  await page.evaluate(() => history.back());
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Closing the overlay must use up the step. If the view changed as well, that could happen a
  // little later, so the view is read after settling.
  await settle(page);
  expect(await page.evaluate(activeView)).toBe('rec');
  await page.evaluate(() => window.__kxNavigateTo('agent'));
  await page.evaluate(() => window.kxConfirmDialog({ title: '删除？' }));
  await page.evaluate(() => history.back());
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await settle(page);
  expect(await page.evaluate(activeView)).toBe('agent');
  await page.evaluate(() => history.back());
  await expect.poll(() => page.evaluate(activeView)).toBe('rec');
  // “Back” skips an ended talk, and the view before it, which is the shown one.
  await page.evaluate(() => ['talk', 'talk-listen', 'talk'].forEach(window.__kxNavigateTo));
  await page.evaluate(() => history.back());
  await expect.poll(() => page.evaluate(activeView)).toBe('rec');
});

for (const [by, isByFinger, animation] of [['a button', false, 'view-slide'], ['a finger, which moves the screen itself', true, 'none']] as const) {
  test(`a step back by ${by} has the animation ${animation}`, async ({ page, person }) => {
    person.has({ title: '周一例会' });
    // `goBack` can't imitate a swipe from the screen's edge, so the property by which browsers
    // announce their own transition is overridden for all `popstate` events. With true, a second
    // animation by the app would play after the browser's.
    await page.addInitScript((value) => {
      Object.defineProperty(PopStateEvent.prototype, 'hasUAVisualTransition', { get: () => value });
    }, isByFinger);
    await person.open();
    await row(page).tap();
    await expect(page.locator('[data-proto-state="summary"]')).toBeVisible();
    await page.goBack();
    await expect(row(page)).toBeVisible();
    await expect(page.locator('[data-proto-state="rec"]')).toHaveCSS('animation-name', animation);
  });
}

test('the message about finished minutes opens those minutes, not the recording that was open last', async ({ page, person }) => {
  person.has({ title: '周一例会', summary: '讨论了发布安排' }, { title: '客户访谈', summary: '客户想要离线使用' });
  await person.open();
  await page.waitForFunction(() => window.__kx_app.activeRecord);
  // Which recording is opened at the start is left to the app, so the test picks whichever one
  // isn't open.
  const other = await page.evaluate(() => window.__kx_app.records.find(({ id }) => id !== window.__kx_app.activeId)!);
  await page.evaluate((id) => window.kxShowReadyToast(id), other.id);
  await page.getByRole('button', { name: '纪要已生成' }).tap();
  await expect(page.locator('[data-proto-state="summary"]')).toContainText(other.summary!);
});

test('the message about finished minutes is shown only on the tabs’ first screens, which have room for it', async ({ page, person }) => {
  person.has({ id: 'a', title: '周一例会' });
  await person.open();
  const message = page.getByRole('button', { name: '纪要已生成' });
  // Both calls are made in one go, so the chat is already asked for when the message is announced.
  await page.evaluate(() => {
    window.__kxNavigateTo('chat');
    window.kxShowReadyToast('a');
  });
  await expect(page.getByLabel('问点什么')).toBeVisible();
  await settle(page);
  expect(await message.count()).toBe(0);
  // The message was held back, not dropped: it appears once the view before the chat, which is a
  // tab's first screen, is shown again.
  await page.goBack();
  await expect(message).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('vocab'));
  expect(await message.count()).toBe(0);
});

for (const [opened, is] of [['b', 'still shown after another recording was read'], ['a', 'gone once that recording was read']] as const) {
  test(`a message about finished minutes that waits behind a dialog is ${is}`, async ({ page, person }) => {
    person.has({ id: 'a', title: '周一例会', summary: '甲' }, { id: 'b', title: '客户访谈', summary: '乙' });
    await page.clock.install();
    await person.open();
    const message = page.getByRole('button', { name: '纪要已生成' });
    await page.evaluate(() => {
      window.kxConfirmDialog({ title: '删除？' });
      window.kxShowReadyToast('a');
    });
    await settle(page);
    // Opens a recording while the message for "a" still waits. Reading "b" leaves that message
    // due, so one is expected at the end; reading "a" itself makes it pointless, so none is.
    await page.evaluate((id) => window.__kx_app._switchTo('summary', id), opened);
    await expect(page.locator('[data-proto-state="summary"] h1')).toBeVisible();
    await page.clock.runFor(2000);
    expect(await message.count()).toBe(0);
    await page.goBack();
    await expect(row(page)).toBeVisible();
    await settle(page);
    expect(await message.count()).toBe(opened === 'b' ? 1 : 0);
  });
}

test('a horizontal swipe shows the next tab, except on a row, over a short distance, or while scrolling', async ({ page, person }) => {
  person.has({ title: '周一例会' });
  await person.open();
  await expect(row(page)).toBeVisible();
  // Playwright's touchscreen can only tap, so the moves are sent through Chromium's DevTools
  // protocol.
  const devtools = await page.context().newCDPSession(page);
  // Starts at x = 200 and moves in three steps: with `dx` = -150, the finger passes 170 and 125
  // and is lifted at 50. The protocol wants an empty list of touch points at the end.
  const swipe = async (fromY: number, dx: number, dy = 0) => {
    const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', part: number) =>
      devtools.send('Input.dispatchTouchEvent', {
        type,
        touchPoints: type === 'touchEnd' ? [] : [{ x: 200 + dx * part, y: fromY + dy * part }],
      });
    await send('touchStart', 0);
    for (const part of [0.2, 0.5, 1]) await send('touchMove', part);
    await send('touchEnd', 1);
    // Browsers pass touches on with the next frame.
    await frames(page, 2);
    return page.evaluate(activeView);
  };
  await page.waitForFunction(() => '_updateBadge' in window.__kx_app);
  // The first three swipes must change nothing: one starts on the row, one covers just 60 pixels,
  // and one moves 90 pixels down for 100 to the side. The same place with 150 pixels then works in
  // both directions.
  expect(await swipe((await row(page).boundingBox())!.y + 5, -150)).toBe('rec');
  expect(await swipe(600, -60)).toBe('rec');
  expect(await swipe(600, -100, 90)).toBe('rec');
  expect(await swipe(600, -150)).toBe('agent');
  expect(await swipe(600, -150)).toBe('memory');
  expect(await swipe(600, 150)).toBe('agent');
});

/** Random numbers that are the same in every run, so that a failure can be repeated. */
function dice(seed: number): (sides: number) => number {
  // The seed must not be 0, as the state would then stay 0. The product stays far below 2^53, so
  // the arithmetic is exact. Results run from 0 to `sides` - 1: seed 1 gives the state 48271, and
  // with six sides the first roll is 1.
  let state = seed;
  return (sides) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

/** The centres of all controls that a finger can reach. */
function controls(): { x: number; y: number }[] {
  // Runs in the page, so it can't use helpers of this module. A control whose centre is covered by
  // something else is left out, and so is one outside the viewport, where `elementFromPoint`
  // returns null. An icon inside a button counts as the button.
  return [...document.querySelectorAll('.phone-screen :is(button, a), [data-kx-overlay] :is(button, a)')].flatMap((control) => {
    const { x, y, width, height } = control.getBoundingClientRect();
    const middle = { x: x + width / 2, y: y + height / 2 };
    return control.contains(document.elementFromPoint(middle.x, middle.y)) ? [middle] : [];
  });
}

for (const seed of [1, 20, 300]) {
  test(`after thirty random taps, the phone’s back key leads back to the recordings (seed ${seed})`, async ({ page, person }) => {
    test.slow();
    person.has({ title: '周一例会' }, { title: '客户访谈' });
    await person.openInShell();
    await expect(row(page)).toBeVisible();
    const roll = dice(seed);
    const views: (string | undefined)[] = [];
    for (let step = 0; step < 30; step++) {
      const places = await page.evaluate(controls);
      // Rolls 0 and 1 press the phone's back key, 2 is the browser's back button, and 3 to 5 tap a
      // control. With nothing to tap, the key is pressed whatever the roll, so
      // `roll(places.length)` never gets 0 sides.
      const action = roll(6);
      if (places.length === 0 || action < 2) await page.keyboard.press(BACK_KEY);
      // The browser's back button, unless it would leave the page.
      else if (action === 2) await page.evaluate(() => history.state?.kxDepth && history.back());
      else {
        const { x, y } = places[roll(places.length)]!;
        await page.touchscreen.tap(x, y);
      }
      // Waits 0, 2, 4 or 6 frames, so some actions come while the previous one is still taking
      // effect.
      await frames(page, roll(4) * 2);
      views.push(await page.evaluate(activeView));
      // At each step some view must be active. The message lists the views so far, which shows the
      // path to a failure.
      expect(views.at(-1), `after ${views.join(', ')}`).toBeTruthy();
    }
    // When a recording has started, its view opens by itself.
    await expect(page.locator('.phone-recbtn')).not.toHaveAttribute('aria-busy', 'true');
    // Stops as soon as the recordings are shown, because one more press there would put the app
    // into the background. The limit of 60 ends the loop if the key leads round in circles.
    for (let press = 0; press < 60 && (await page.evaluate(activeView)) !== 'rec'; press++) {
      await page.keyboard.press(BACK_KEY);
      await frames(page, 4);
    }
    expect(await page.evaluate(activeView), `after ${views.join(', ')}`).toBe('rec');
  });
}

for (const [condition, delayMs] of [['', 0], [', also on a slow connection', 1500]] as const) {
  test(`opening a recording by keyboard focuses its heading, and “back” focuses its row again${condition}`, async ({ page, person }) => {
    person.has({ title: '周会' }, { title: '客户会' });
    // With a delay, the view is entered before its script has arrived.
    await page.route(/\/detail-.*\.js/, (route) => setTimeout(() => void route.continue(), delayMs));
    await person.open();
    // Hides the outer `row` on purpose of the keyboard: `press` focuses the element first, so it
    // has to be the button and not the text in it. The pattern allows for further words in the
    // button's name.
    const row = page.getByRole('button', { name: /周会/ });
    await row.press('Enter');
    await expect(page.getByRole('heading', { name: '周会' })).toBeFocused();
    await page.goBack();
    await expect(row).toBeFocused();
  });
}
