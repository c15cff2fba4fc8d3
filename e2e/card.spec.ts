/*
 * Checks what the page does with a recording card, from pairing to the uploaded record, and to
 * which user a recording goes. The card is simulated in the page as `window.localCard`: `world`
 * sets its surroundings, while `holds`, `press` and `release` make recordings. The page reaches it
 * through `window.KestroNative`, whose operations some tests replace or delete. Results are read
 * from the screen, from `window.__kxPen.state()` and from the records of the local service. Many
 * tests install a clock before the shell opens and then alternate `runFor` with checks, because
 * progress needs both the page's timers and real replies.
 */
import type { Page, WebSocketRoute } from '@playwright/test';
import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { loseStorage } from './lose-storage';
import { control, record } from './recorder';
import { refusal } from './refusal';
import { expect, storedSession, test } from './site';
import { settle } from './timing';
import { tapTwice } from './touch';

// A `toPass()` without a timeout of its own repeats until this limit ends the test.
test.setTimeout(90_000);

test.afterEach(() => speech.calm());

type Hand = typeof window.localCard;

/** Changes the state of the card or its surroundings, such as its battery or its distance. */
const world = (page: Page, change: Partial<Hand['world']>) =>
  page.evaluate((values) => void Object.assign(window.localCard.world, values), change);
/**
 * This is the page's view of the card, which can lag behind `localCard.world`.
 */
const state = (page: Page) => page.evaluate(() => window.__kxPen.state() as { [field: string]: unknown });
/** A control of the device page. */
const act = (page: Page, name: string) => page.locator(`.kx-pen-page [data-act="${name}"]`);

/**
 * Needs an open shell on the recordings list and a card in reach. It leaves the device page open,
 * so tests that go on in the list tap the back button first.
 */
async function pair(page: Page): Promise<void> {
  await page.locator('#kx-pen-add').tap();
  await page.getByRole('button', { name: 'Halvane-07' }).tap();
  await act(page, 'guide-ok').tap();
}

/** Without this, the phone's own number signs in again right after each sign-out. */
const removePhoneSignIn = () => void delete window.Capacitor!.Plugins!.OneKey;

/** Waits until the page has reconnected the card by itself. */
async function untilReconnected(page: Page): Promise<void> {
  // Each try moves the page's clock by 3 seconds and then leaves 200 ms of real time for replies.
  // One long run of the clock would give the replies no such chance.
  await expect(async () => {
    await page.clock.runFor(3000);
    await expect(page.locator('#kx-pen-thumb')).toHaveAttribute('data-on', '1', { timeout: 200 });
  }).toPass();
}

test('a card is paired, its recording is fetched, and the minutes are shown', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  // The permission dialog takes 2.5 seconds. The clock moves only 2 seconds before the first
  // check, so the search must be shown while the dialog is still open.
  await world(page, { permissionMs: 2500 });
  // One recording of 12 seconds, the duration that is expected of the record below.
  await page.evaluate(() => window.localCard.holds(12));
  await page.locator('#kx-pen-thumb').tap();
  await expect(page.getByText('还没有添加设备')).toBeVisible();
  await act(page, 'add').tap();
  // While the permission dialog is open, the shell doesn't report the search yet.
  await page.clock.runFor(2000);
  await expect(page.getByText(/正在搜索…|搜索中…/)).toBeVisible();
  await page.getByRole('button', { name: 'Halvane-07' }).tap();
  // The focus tells screen readers that the card is connected.
  await expect(page.getByRole('heading', { name: '卡片已连接' })).toBeFocused();
  await act(page, 'guide-ok').tap();
  // The transfer has to be complete before the page is left, because the line in the profile is
  // expected to show nothing waiting.
  await expect(page.getByText('已全部同步')).toBeVisible();
  await page.locator('.kx-navback').tap();
  await expect(page.locator('#kx-pen-topsub')).toHaveText('Halvane-07');
  await page.locator('.phone-bottombar').getByText('我的').tap();
  await expect(page.locator('[data-r="card"]')).toHaveText(/录音卡片\s*已连接 · 无待同步/);
  await page.locator('.phone-bottombar').getByText('录音').tap();
  // The record appears before its processing has ended, so the poll waits for "done". Comparing
  // the whole list also rules out a second record.
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ enrichment_status, duration_sec }) => [enrichment_status, duration_sec]))
    .toEqual([['done', 12]]);
  await page.locator('.kx-rl-row', { hasText: '卡片' }).locator('.kx-rl-bd').tap();
  await expect(page.locator('[data-proto-state="summary"]')).toContainText('这是本地服务的示例');
});

test('when loading the code for the card fails, it is loaded again without an error message', async ({ page, person }) => {
  await page.route('**/start-*.js', (route) => route.abort(), { times: 1 });
  // Awaiting this event proves that a request did fail. Otherwise the test could pass without the
  // fault, for example if the pattern matched nothing.
  const lost = page.waitForEvent('requestfailed');
  await person.openInShell();
  await lost;
  await expect(page.locator('#kx-pen-add')).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

test('a card recording whose transfer is interrupted 20 times is uploaded completely and once', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  // The recording has 300 × 4000 = 1,200,000 bytes, which take 60 seconds at this speed. That
  // leaves room for 20 interruptions within one file.
  await world(page, { breaks: 20, transferPerSecond: 20_000 });
  await page.evaluate(() => window.localCard.holds(300));
  await pair(page);
  // After each interruption, it takes a few seconds until the card is reconnected.
  await expect(async () => {
    // Each try moves the clock by 5 seconds but waits only 50 ms in real time, so many
    // reconnections fit into the minute allowed.
    await page.clock.runFor(5000);
    expect(await state(page)).toMatchObject({ syncing: false, entries: [{ synced: true }] });
  }).toPass({ timeout: 60_000, intervals: [50] });
  // The counter has run down to 0, so all 20 interruptions took place.
  expect(await page.evaluate(() => window.localCard.world.breaks)).toBe(0);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  // A second upload of the same recording would need time to appear. This minute gives it that
  // time before the list is checked.
  await page.clock.runFor(60_000);
  const [arrived, ...others] = site.service.shownRecords(person.phone);
  expect(others).toEqual([]);
  // The stored file has 44 bytes besides the sound, 1,200,044 in all. A part lost or sent twice at
  // an interruption would change the length.
  expect(site.service.store.loadAudio(arrived!.id)!.bytes.length).toBe(44 + 300 * 4000);
});

test('a transfer whose end the shell never reports is repeated when the card is back', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { penSync } = shell;
    // Only the first call hangs: the replacement puts the real function back before it takes the
    // card out of reach. Its promise never settles, so the page can't learn from it that the
    // transfer is over.
    shell.penSync = () => {
      shell.penSync = penSync;
      window.localCard.world.near = false;
      return new Promise(() => undefined);
    };
    window.localCard.holds(20);
  });
  await pair(page);
  await page.clock.runFor(30_000);
  // The hanging transfer must not block the device page: the card can still be unpaired.
  await expect(act(page, 'forget')).toBeVisible();
  await world(page, { near: true });
  await expect(async () => {
    await page.clock.runFor(3000);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  }).toPass();
});

test('a full phone stops transfers from the card until the user returns with free space', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  await pair(page);
  // Set after pairing and before the recording exists, so that the very first transfer meets the
  // full phone.
  await world(page, { hasRoom: false });
  await page.evaluate(() => window.localCard.holds(12));
  await act(page, 'refresh').tap();
  // One minute at a time, so that replies can arrive between the steps and the page can try again
  // if it wants to.
  for (let minute = 0; minute < 5; minute++) await page.clock.runFor(60_000);
  await page.locator('.kx-navback').tap();
  const row = page.locator('.kx-rl-task', { hasText: '手机空间不足 · 清理后自动继续' });
  // However often a transfer is attempted in five minutes, the list shows a single row.
  await expect(row).toHaveCount(1);
  await page.locator('#kx-pen-thumb').tap();
  await expect(page.locator('.kx-pen-sync')).toContainText('手机空间不足 · 清理后自动继续');
  await world(page, { hasRoom: true });
  // Free space and a returning network aren't enough. Only the visibility change below, which
  // tells of the user's return, lets the transfer go on.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await page.clock.runFor(60_000);
  // An empty list can't be polled for, since it is empty from the start. The page gets time to do
  // the wrong thing first.
  await settle(page);
  expect(site.service.shownRecords(person.phone)).toEqual([]);
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await page.clock.runFor(10_000);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a recording that the card has streamed to a full phone is listed as waiting', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  await pair(page);
  await page.locator('.kx-navback').tap();
  await world(page, { hasRoom: false });
  // The card records by itself while the phone has no room, so its sound can't be kept as it
  // arrives.
  await page.evaluate(() => window.localCard.press());
  await page.clock.runFor(20_000);
  await expect(page.getByText('录制中 ·')).toBeVisible();
  await page.evaluate(() => window.localCard.release());
  await expect(async () => {
    await page.clock.runFor(10_000);
    await expect(page.getByText('待同步录音')).toBeVisible({ timeout: 200 });
  }).toPass();
});

test('a card out of reach is reconnected later; after ten minutes the user can search for it', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  await pair(page);
  await world(page, { near: false });
  await page.clock.runFor(10_000);
  await expect(page.getByText('正在重连')).toBeVisible();
  await page.evaluate(() => {
    window.localCard.holds(5);
    // Right after the connection, the card refuses to list its files.
    const shell = window.KestroNative!;
    const { penList } = shell;
    // Fails once and then restores the real function. A page that didn't ask again would stay
    // without the recording.
    shell.penList = async () => {
      shell.penList = penList;
      throw new Error('设备忙');
    };
  });
  await world(page, { near: true });
  await page.clock.runFor(15_000);
  // The failed listing must not count as a failed connection.
  await expect(page.getByText('已连接')).toBeVisible();
  await expect(async () => {
    await page.clock.runFor(5000);
    expect(await state(page)).toMatchObject({ syncing: false, entries: [{ synced: true }] });
  }).toPass({ intervals: [50] });
  // An empty battery takes the card away again, this time for longer than the page keeps trying.
  await world(page, { battery: 0 });
  // Eleven minutes, one more than the ten after which the page gives up.
  for (let minute = 0; minute < 11; minute++) await page.clock.runFor(60_000);
  await expect(page.getByText('未连接')).toBeVisible();
  // The card is back, but the user now has to search for it.
  await world(page, { battery: 50 });
  await act(page, 'scan').tap();
  await page.clock.runFor(3000);
  await page.getByRole('button', { name: 'Halvane-07' }).tap();
  await page.clock.runFor(3000);
  await expect(page.getByText('已连接')).toBeVisible();
});

test('the card is reconnected after a restart of the app, but not after the user has disconnected it', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  await pair(page);
  // Stands for the restart: the page's variables are lost, and the card must be known from what
  // has been stored.
  await page.reload();
  await untilReconnected(page);
  await page.locator('#kx-pen-thumb').tap();
  await act(page, 'disconnect').tap();
  // A minute in which an automatic reconnection would have happened.
  await page.clock.runFor(60_000);
  // The state keeps the user's own disconnection apart from a lost one. `manualDisconnect` is what
  // stays true here.
  expect(await state(page)).toMatchObject({ state: 'disconnected', reconnecting: false, manualDisconnect: true });
  await act(page, 'reconnect').tap();
  await page.clock.runFor(6000);
  await expect(page.getByText('已连接')).toBeVisible();
});

test('a search tells that the permission, Bluetooth or the card is missing', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  await world(page, { granted: false });
  await page.locator('#kx-pen-add').tap();
  await expect(page.getByText('需要蓝牙权限')).toBeVisible();
  // One obstacle is removed and the next one set, so each search meets exactly one.
  await world(page, { granted: true, bluetooth: false });
  await act(page, 'scan').tap();
  await page.clock.runFor(2000);
  // The test doesn't set `bluetooth` back itself. This button has to lead to it, or the next
  // search couldn't begin.
  await act(page, 'bt').tap();
  await world(page, { near: false });
  // The user is in the phone's settings for a moment.
  await page.clock.runFor(1000);
  await act(page, 'scan').tap();
  await expect(page.getByText('正在搜索…')).toBeVisible();
  // The messages change with the length of the search: after 20 seconds it is still going on, and
  // after 65 it has ended without a card.
  await page.clock.runFor(20_000);
  await expect(page.getByText('还在搜索…')).toBeVisible();
  await page.clock.runFor(45_000);
  await expect(page.getByText('卡片没开机？还是不在身边？')).toBeVisible();
});

test('a search ends when the user leaves; under found cards and after a failed connection, another one is offered', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  // The status last read, while the permission dialog was open, is from before the search.
  await world(page, { permissionMs: 2500 });
  await page.locator('#kx-pen-add').tap();
  // Asks the shell itself, because the page could show the search as ended while the shell goes on
  // searching.
  const link = () => page.evaluate(async () => (await window.KestroNative!.penStatus!())!.state);
  // Steps of 50 ms, so that the moment when the shell begins to search isn't passed over.
  await expect(async () => {
    await page.clock.runFor(50);
    expect(await link()).toBe('scanning');
  }).toPass();
  await page.locator('.kx-navback').tap();
  // Leaving the page must end a search that has only just begun, although the page last read a
  // status from before it.
  await expect.poll(link).toBe('disconnected');

  await world(page, { permissionMs: 0 });
  await page.locator('#kx-pen-add').tap();
  await page.clock.runFor(3000);
  await expect(page.getByText('搜索中…')).toBeVisible();
  await page.locator('.kx-navback').tap();
  // The cards found earlier are still offered for choice, but nothing may claim that a search is
  // running.
  await page.evaluate(() => window.__kxPen.open('device'));
  await expect(page.getByText('选择设备')).toBeVisible();
  await expect(page.getByText('搜索中…')).toHaveCount(0);
  await act(page, 'scan').tap();
  await page.clock.runFor(3000);
  // Somebody else's card.
  await page.getByRole('button', { name: 'Odalen 卡片' }).tap();
  // The attempt to connect to this card takes its time to fail, so the clock moves 16 seconds.
  await page.clock.runFor(16_000);
  await expect(page.getByText('连接失败')).toBeVisible();
  await act(page, 'scan').tap();
  await page.clock.runFor(3000);
  await expect(page.getByRole('button', { name: 'Halvane-07' })).toBeVisible();
});

test('a card is found by a shell that answers only at the end of the search, and its recording arrives without a hand-over', async ({
  page, person, site,
}) => {
  await person.openInShell();
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { penScan } = shell;
    // The real search is started, but its promise never settles. The page has to learn of the
    // found card in another way.
    shell.penScan = (ms) => {
      penScan!(ms);
      return new Promise(() => undefined);
    };
    // Both operations are removed before pairing, so the page has to manage without them from the
    // start.
    delete shell.penRequestPermission;
    delete shell.penStandby;
  });
  await pair(page);
  await page.evaluate(() => window.localCard.press());
  // Released earlier, the recording could be over before the page has noticed it.
  await expect.poll(async () => (await state(page)).realtimeName).toBeTruthy();
  await page.evaluate(() => window.localCard.release());
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a card can be chosen again after the user has left the first attempt to connect', async ({ page, person }) => {
  await person.openInShell();
  // The first attempt would take a minute, so it is certainly still running when the user leaves.
  await world(page, { connectMs: 60_000 });
  await page.locator('#kx-pen-add').tap();
  await page.getByRole('button', { name: 'Halvane-07' }).tap();
  await expect(page.getByText('正在连接…')).toBeVisible();
  await expect.poll(async () => (await state(page)).state).toBe('connecting');
  // A new search would end the attempt.
  await expect(act(page, 'scan')).toHaveCount(0);
  await page.locator('.kx-navback').tap();
  // Applies to the second attempt. If the page went on waiting for the first one, the card
  // wouldn't be shown as connected in time.
  await world(page, { connectMs: 1500 });
  await page.locator('#kx-pen-add').tap();
  await page.getByRole('button', { name: 'Halvane-07' }).tap();
  // The connection is made in the background.
  await page.locator('.kx-navback').tap();
  await expect(page.locator('#kx-pen-thumb')).toHaveAttribute('data-on', '1');
});

test('live captions of the card survive a lost connection, and end when the phone records', async ({ page, person, site }) => {
  await person.openInShell();
  await pair(page);
  await page.locator('.kx-navback').tap();
  await page.evaluate(() => window.localCard.press());
  await page.locator('[data-pen-live]').tap();
  const words = page.locator('.kx-pen-live-text');
  // Enough text must exist before the drop, so that a restart from nothing can be told from a
  // continuation.
  await expect.poll(() => page.evaluate(() => (window.__kxPen.state() as { liveFinal: string }).liveFinal.length)).toBeGreaterThan(5);
  const said = (await state(page)).liveFinal as string;
  dropSockets();
  // The text must become longer than before the drop. Captions that began anew would also fail the
  // next check, which looks for the old beginning.
  await expect.poll(async () => ((await state(page)).liveFinal as string).length).toBeGreaterThan(said.length);
  await expect(words).toContainText(said.slice(0, 10));

  await page.locator('.kx-pen-live').getByRole('button', { name: '返回' }).tap();
  // The phone records while the card is still recording, so two sources of sound compete for the
  // captions.
  await record(page, 2);
  await expect(page.locator('.kx-pen-live')).toHaveCount(0);
  await expect(control(page, 'done')).toBeVisible();
  // Only the phone's recording has captions now.
  await expect.poll(openSockets).toBe(1);
  await control(page, 'done').tap();
  // The card's recording ends after the phone's. The order of arrival isn't fixed, so the kinds
  // are sorted before they are compared; a record without a kind counts as the phone's.
  await page.evaluate(() => window.localCard.release());
  // Both recordings are uploaded, each as one.
  await expect
    .poll(() =>
      site.service
        .shownRecords(person.phone)
        .map(({ metadata }) => metadata?.import_source_kind ?? 'phone')
        .sort(),
    )
    .toEqual(['pen', 'phone']);
});

test('when the translation of a card’s recording hangs and fails, the captions go on below the last subtitle', async ({ page, person }) => {
  // The card's sound has no tones: only the captions of this test arrive.
  speech.tones = true;
  const interpreters: WebSocketRoute[] = [];
  // The route doesn't connect to a server, so the test plays the interpreter, and a connection
  // that gets no message simply hangs.
  await page.routeWebSocket(/translate-stream/, (socket) => void interpreters.push(socket));
  await person.openInShell();
  // Stored before pairing, so that the translation begins together with the captions.
  await page.evaluate(() => localStorage.setItem('kx_pen_trans_lang', 'en'));
  await pair(page);
  await page.locator('.kx-navback').tap();
  await page.evaluate(() => window.localCard.press());
  await page.locator('[data-pen-live]').tap();
  // The routed translation never reaches the local service and isn't counted by `openSockets`. The
  // sum is 2 when both connections exist.
  await expect.poll(() => openSockets() + interpreters.length).toBe(2);
  const hear = (text: string, final: boolean) => speech.say({ type: 'result', text, final });
  const interpret = (source: string, translation: string, isFinal: boolean) => {
    // Takes the newest connection, so the same helper serves the second interpreter after the
    // change of language.
    const send = (type: string, text: string) => interpreters.at(-1)!.send(JSON.stringify({ type: `subtitle.${type}`, text, isFinal }));
    send('source', source);
    send('translation', translation);
  };
  const lines = page.locator('.kx-pen-live-text p');
  hear('我们明天开会。', true);
  await expect(lines).toHaveText(['我们明天开会。']);
  // The subtitle's source equals the caption already shown and takes its place, so that sentence
  // appears once, now with its translation.
  interpret('我们明天开会。', 'We meet tomorrow.', true);
  interpret('议题', 'The', false);
  await expect(lines).toHaveText(['我们明天开会。', 'We meet tomorrow.', '议题', 'The']);

  hear('议题有两个。', true);
  hear('先说', false);
  // Polled in the state, because these words are not yet expected among the lines: the subtitles
  // still have the screen.
  await expect.poll(async () => (await state(page)).livePartial).toBe('先说');
  interpreters[0]!.send(JSON.stringify({ type: 'error', message: 'timeout' }));
  await expect(page.getByText('翻译已断开 · 转写不受影响')).toBeVisible();
  // After the failure, the finished subtitle stays, and the unfinished pair "议题" and "The" goes.
  // The captions continue behind the last finished subtitle, so "我们明天开会。" isn't repeated and
  // "议题有两个。" isn't lost.
  await expect(lines).toHaveText(['我们明天开会。', 'We meet tomorrow.', '议题有两个。', '先说']);
  hear('先说预算。', true);
  await expect(lines).toHaveText(['我们明天开会。', 'We meet tomorrow.', '议题有两个。', '先说预算。']);

  await page.locator('.kx-langsel').tap();
  await page.getByText('日本語').tap();
  // The new language opens a connection of its own, and subtitles sent earlier would go to the old
  // one.
  await expect.poll(() => interpreters.length).toBe(2);
  interpret('再说人员。', '次に人員。', true);
  // The new subtitle is added below. Lines from the first interpreter and from the time without
  // one stay as they are.
  await expect(lines).toHaveText(['我们明天开会。', 'We meet tomorrow.', '议题有两个。', '先说预算。', '再说人员。', '次に人員。']);
});

test('device page: a button keeps its meaning while it is pressed, even if the card disconnects', async ({ page, person }) => {
  await person.openInShell();
  await pair(page);
  const box = (await act(page, 'disconnect').boundingBox())!;
  await page.mouse.move(box.x + 50, box.y + 20);
  // Press and release are separate steps, so that the card can vanish between them.
  await page.mouse.down();
  await world(page, { near: false });
  // The release must come after the page has noticed the loss, when the button could already mean
  // something else.
  await expect.poll(async () => (await state(page)).state).toBe('disconnected');
  await page.mouse.up();
  // The card was gone anyway. This field shows that the press still counted as the user's wish to
  // disconnect, so no automatic reconnection follows.
  await expect.poll(async () => (await state(page)).manualDisconnect).toBe(true);
});

test('device page: a double tap presses one button; one step back from a recording returns there', async ({ page, person }) => {
  person.has({ id: 'a', title: '周会' });
  await person.openInShell();
  await pair(page);
  /** `next` is the control that appears after the first tap. */
  const doubleTap = async (name: string, next: string) => {
    // Measured before the first tap, because the button may have made way for `next` by the second
    // one.
    const { x, y, width, height } = (await act(page, name).boundingBox())!;
    await tapTwice(page, [x + width / 2, y + height / 2], 180, () => expect(act(page, next)).toBeVisible());
    await settle(page);
  };
  await act(page, 'keys').tap();
  // The way back is a case of its own: the second tap falls on the device page and must neither
  // open a dialog nor end the connection.
  await doubleTap('back-device', 'keys');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect((await state(page)).state).toBe('ready');
  await doubleTap('disconnect', 'reconnect');
  // The second tap hasn't pressed "reconnect".
  expect(await state(page)).toMatchObject({ manualDisconnect: true, reconnecting: false });

  await act(page, 'keys').tap();
  // Messages open recordings in this way.
  await page.evaluate(() => window.__kxNavigateTo('summary'));
  // A single step back skips the recording and ends on the device page, where the control for the
  // keys is.
  await page.goBack();
  await expect(act(page, 'keys')).toBeVisible();
});

test('during a long transfer, the settings of the card can be opened', async ({ page, person }) => {
  await person.openInShell();
  // 20,000 seconds of sound are 80,000,000 bytes, 800 seconds of transfer at this speed. It can't
  // end while the test runs.
  await world(page, { transferPerSecond: 100_000 });
  await page.evaluate(() => window.localCard.holds(20_000));
  await page.locator('#kx-pen-add').tap();
  await page.getByRole('button', { name: 'Halvane-07' }).tap();
  await expect(page.getByText('同步中', { exact: true })).toBeVisible();
  await act(page, 'trans').tap();
  await expect(page.getByRole('switch', { name: '实时转写' })).toBeVisible();
  await act(page, 'back-device').tap();
  // Opening the settings and coming back hasn't ended the transfer.
  await expect(page.getByText('同步中', { exact: true })).toBeVisible();
});

test('a voice note of the card becomes one todo, even if a reply is lost, and a question', async ({ page, person, site }) => {
  await person.openInShell();
  await pair(page);
  await page.locator('.kx-navback').tap();
  await page.evaluate(() => window.localCard.press('note'));
  await expect(page.getByText(/录制中 · 0:0\d/)).toBeVisible();
  await page.evaluate(() => window.localCard.release());
  // Looked up anew at each call, and undefined until the note has arrived.
  const noted = () => site.service.shownRecords(person.phone)[0];
  // Until the service has processed the note, it has neither its text nor its todos.
  await expect.poll(() => noted()?.enrichment_status).toBe('done');
  // The note's row moves up when this one goes: a tap at that moment is ignored.
  await expect(page.getByText(/录制中/)).toHaveCount(0);
  const more = page.getByRole('button', { name: '更多动作' });
  await more.tap();
  // Only the reply is lost: the todo exists, and the second try must not add another one.
  site.service.faults.add({ path: 'records/*', method: 'PATCH', drop: 'reply' });
  // Registered before the tap that causes it. Waiting for it also proves that the user was told of
  // the failure.
  const complaint = page.waitForEvent('dialog').then((dialog) => dialog.accept());
  await page.locator('[data-nm=todo]').tap();
  await complaint;
  // Otherwise the second try could lose its reply as well.
  site.service.faults.clear();
  // The closing menu has a button of this name too.
  await page.locator('.kx-rl-note-acts').getByRole('button', { name: '转待办' }).tap();
  await expect(page.getByRole('button', { name: '已转' })).toBeVisible();
  const note = noted()!;
  const title = note.transcript!.slice(0, 120);
  expect(note.todos!.at(-1)).toMatchObject({ title, risk_level: 'L0' });
  expect(note.todos!.filter((todo) => typeof todo !== 'string' && todo.title === title)).toHaveLength(1);
  // The note is added to a question that the user has begun to type.
  const question = page.locator('#kx-chat-input');
  await page.evaluate(() => window.__kx_app._switchTo('chat'));
  // Typed before the note is added, to show that the user's words are kept in front of it.
  await question.fill('谁来做：');
  await page.evaluate(() => window.__kx_app._switchTo('rec'));
  // The list has only the beginning of a long text. On a slow connection, the question waits for the rest.
  const transcript = note.transcript!.padEnd(500, '还有一句。');
  // The store is changed behind the page's back, so the page's list still has the short text and
  // the full one must be requested.
  Object.assign(site.service.store.account(person.phone).records.at(-1)!.final, { transcript });
  site.service.faults.add({ path: `records/${note.id}`, method: 'GET', delayMs: 1000 });
  await more.tap();
  await page.getByRole('button', { name: '问 AI' }).tap();
  // The expected value has the typed words, one space and the whole text. A question made from the
  // list's beginning would be too short.
  await expect(question).toHaveValue(`谁来做： ${transcript}`);
});

test('after a change of user, older recordings of the card are uploaded only on request', async ({ page, person, site }) => {
  const { service } = site;
  const lengths = (phone: string) => service.shownRecords(phone).map(({ duration_sec }) => duration_sec);
  await page.clock.install();
  await person.openInShell();
  await pair(page);
  await page.evaluate(() => window.localCard.holds(12));
  await act(page, 'refresh').tap();
  // The first recording belongs to the first user and must be uploaded before the change, or it
  // would count among those left over.
  await expect.poll(() => lengths(person.phone)).toEqual([12]);
  // Out of reach: this recording must not be fetched before the change of user.
  await world(page, { near: false });
  await page.evaluate(() => window.localCard.holds(7));
  const next = `139${person.phone.slice(3)}`;
  // The new session is written straight into the storage and read at the reload, so the change
  // happens without a sign-out in the page.
  const session = storedSession(service.store.startSession(service.store.account(next)));
  await page.evaluate((stored) => void Object.assign(localStorage, stored), session);
  await page.reload();
  // The row is shown even before the card is connected.
  await expect(page.locator('.kx-rl-task', { hasText: '还没归到你的账号' })).toHaveCount(1);
  await expect(page.locator('#kx-pen-thumb')).toHaveAttribute('data-on', '0');
  // The card is already recording when it is connected.
  await page.evaluate(() => window.localCard.press());
  await untilReconnected(page);
  await page.evaluate(() => window.localCard.release());
  const left = page.locator('.kx-rl-task', { hasText: '还没归到你的账号' });
  await page.clock.runFor(6000);
  // Two are left: the one of 7 seconds, and the one during which the card was connected. Its
  // beginning is older than this user's connection.
  await expect(left).toHaveCount(2);
  expect(lengths(next)).toEqual([]);

  // Made after the connection, so it is uploaded without a question, while the two others stay.
  await page.evaluate(() => window.localCard.holds(5));
  await page.locator('#kx-pen-thumb').tap();
  await act(page, 'refresh').tap();
  await expect.poll(() => lengths(next)).toEqual([5]);
  await page.locator('.kx-navback').tap();
  // The length picks one of the two rows. Only that recording may be uploaded, so one row remains.
  await left.filter({ hasText: '0:07' }).getByRole('button', { name: '同步' }).tap();
  await expect.poll(() => lengths(next).sort()).toEqual([5, 7]);
  await expect(left).toHaveCount(1);
});

test('after a change of user, a card that stayed connected records for the new user', async ({ page, person, site }) => {
  const next = `139${person.phone.slice(3)}`;
  const lengths = (phone: string) => site.service.shownRecords(phone).length;
  // Press and release enclose whatever has to happen during the recording.
  const recordWithCard = async (whileItRecords: () => Promise<unknown>) => {
    await page.evaluate(() => window.localCard.press());
    await whileItRecords();
    await page.evaluate(() => window.localCard.release());
  };
  await page.clock.install();
  await person.openInShell();
  await page.evaluate(removePhoneSignIn);
  await pair(page);
  await page.locator('.kx-navback').tap();
  await recordWithCard(() => page.clock.runFor(13_000));
  await expect.poll(() => lengths(person.phone)).toBe(1);

  // Without an answer to its request for the status, the page doesn't notice the next recording.
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { penStatus } = shell;
    const answered = new Promise((resolve) => addEventListener('answer-status', resolve));
    // Every request for the status waits until the event is fired. The card goes on recording
    // meanwhile, unnoticed by the page.
    shell.penStatus = () => answered.then(() => penStatus!());
  });
  await page.clock.runFor(7000);
  await page.evaluate(() => window.KestroAuth.logout());
  await page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), next);
  // This recording begins and ends under the new user, but the page learns of it only afterwards.
  await recordWithCard(() => page.clock.runFor(1000));
  await page.evaluate(() => dispatchEvent(new Event('answer-status')));
  await page.clock.runFor(30_000);
  // As the page didn't see it begin, it asks the user instead of uploading the recording.
  await expect(page.locator('.kx-rl-task', { hasText: '还没归到你的账号' })).toHaveCount(1);
  await page.clock.runFor(20_000);
  // The page sees this one from the start, so it goes to the new user without a question.
  await recordWithCard(() => page.clock.runFor(13_000));
  await expect.poll(() => lengths(next)).toBe(1);
  // Nothing has been added to the first user's records.
  expect(lengths(person.phone)).toBe(1);
});

test('files that were in transfer at a change of user are uploaded only to the first user', async ({ page, person, site }) => {
  const { service } = site;
  const next = `139${person.phone.slice(3)}`;
  const lengths = (phone: string) => service.shownRecords(phone).map(({ duration_sec }) => duration_sec).sort();
  const signIn = (phone: string) => page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
  await page.clock.install();
  await person.openInShell();
  // Without this operation, the page can't end the transfer when the user signs out.
  await page.evaluate(() => delete window.KestroNative!.penDisconnect);
  await page.evaluate(removePhoneSignIn);
  await world(page, { transferPerSecond: 20_000 });
  // The lengths differ, so each file can be recognised by its duration in either account.
  await page.evaluate(() => window.localCard.holds(11, 12, 13));
  await pair(page);
  // One file has arrived and two are still to come, which is the moment for the change of user.
  await expect.poll(() => lengths(person.phone)).toEqual([11]);
  // The sign-out ends the session with which the shell uploads. Set before it: the next file arrives two seconds later.
  service.faults.add({ method: 'POST', path: 'records', ...refusal(401, 'UNAUTHORIZED', 'token expired') });
  await page.evaluate(() => window.KestroAuth.logout());
  await signIn(next);
  const imported = () => page.evaluate(async () => (await window.KestroNative!.listImportTasks!())!.items?.map(({ state }) => state));
  // The two later files reach the phone, but their uploads are refused. They are now failed
  // imports that belong to the first user.
  await expect.poll(imported).toEqual(['done', 'failed', 'failed']);
  // From here on, a repeated upload would succeed. If the files stay away from the second user, it
  // isn't because the service refuses them.
  service.faults.clear();
  // In this time, failed imports of the present user would be repeated.
  await page.clock.runFor(45_000);
  await settle(page);
  await page.locator('.kx-navback').tap();
  // The list must be drawn first, or the check for missing rows would pass on an empty screen.
  await expect(page.locator('.kx-rl-empty, .kx-rl-row').first()).toBeVisible();
  await expect(page.locator('.kx-rl-task')).toHaveCount(0);
  // A recording that the present user makes with the card is theirs.
  await page.evaluate(() => window.localCard.press());
  await page.clock.runFor(3000);
  await page.evaluate(() => window.localCard.release());
  await expect.poll(() => lengths(next).length).toBe(1);
  await page.evaluate(() => window.KestroAuth.logout());
  await signIn(person.phone);
  await expect(async () => {
    await page.clock.runFor(10_000);
    // The two failed files are repeated once their user is back, and the first one isn't uploaded
    // again.
    expect(lengths(person.phone)).toEqual([11, 12, 13]);
  }).toPass();
  expect(lengths(next)).toHaveLength(1);
});

test('after a loss of storage, recordings are uploaded only to a user who claims them', async ({ page, person, site }) => {
  const { service } = site;
  const next = `139${person.phone.slice(3)}`;
  await page.clock.install();
  await person.openInShell();
  // Init scripts take effect only at the next load, so the operation is also removed from the page
  // that is already open.
  await page.addInitScript(removePhoneSignIn);
  await page.evaluate(removePhoneSignIn);
  await pair(page);
  await page.locator('.kx-navback').tap();
  // With uploads refused, the recordings stay on the phone and can outlive the loss of storage.
  service.faults.add({ method: 'POST', path: 'records', ...refusal(401, 'UNAUTHORIZED', 'token expired') });
  await record(page, 2);
  await control(page, 'done').tap();
  await expect(page.locator('.kx-rl-task', { hasText: '本机录音' })).toBeVisible();
  await page.evaluate(() => window.localCard.holds(11));
  await page.locator('#kx-pen-thumb').tap();
  await act(page, 'refresh').tap();
  await expect
    .poll(async () => page.evaluate(async () => (await window.KestroNative!.listImportTasks!())!.items?.map(({ state }) => state)))
    .toEqual(['failed']);
  // The third recording is made out of reach, so it stays on the card. The test now has one
  // recording of the phone, one fetched from the card and one not fetched.
  await world(page, { near: false });
  await page.evaluate(() => window.localCard.holds(7));

  await page.evaluate(() => window.KestroAuth.logout());
  await loseStorage(page);
  await page.goto('/odalen/app/?embed=android');
  await page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), next);
  // Lifted only now, so that no upload could succeed while the first user was signed in.
  service.faults.clear();
  // The sign-in screen doesn't notice a sign-in by script.
  await page.reload();
  const asking = page.locator('.kx-rl-task', { hasText: '不确定是谁的录音' });
  // The phone's recording and the fetched one have no known owner any more. The one on the card is
  // counted separately, with a different text.
  await expect(asking).toHaveCount(2);
  await expect(page.locator('.kx-rl-task', { hasText: '还没归到你的账号' })).toHaveCount(1, { timeout: 20_000 });
  // By then, interrupted recordings have been looked for, and failed uploads are due again.
  await page.clock.runFor(60_000);
  await settle(page);
  expect(service.shownRecords(next)).toEqual([]);
  // A claim covers one recording: the count goes up by one, and the other row goes on asking.
  await asking.first().getByRole('button', { name: '上传到我的账号' }).tap();
  await expect.poll(() => service.shownRecords(next).length).toBe(1);
  await expect(asking).toHaveCount(1);
  await asking.getByRole('button', { name: '上传到我的账号' }).tap();
  await expect.poll(() => service.shownRecords(next).length).toBe(2);
  await expect(asking).toHaveCount(0);
  expect(service.shownRecords(person.phone)).toEqual([]);
});

test('two requests at once start one transfer; a card that can’t be connected can be unpaired', async ({ page, person }) => {
  await person.openInShell();
  await pair(page);
  const asked = await page.evaluate(async () => {
    const shell = window.KestroNative!;
    let calls = 0;
    // Replaces the transfer by a counter that reports nothing started and nothing failed.
    shell.penSync = async () => (calls++, { started: [], failed: [] });
    window.localCard.holds(3);
    const pen = window.__kxPen as unknown as { _refreshList(): Promise<void>; _sync(): Promise<void> };
    // The list must contain the new recording first, or neither call would have a reason to ask
    // for a transfer.
    await pen._refreshList();
    // Both calls start before either can finish, so the second has to notice the first.
    await Promise.all([pen._sync(), pen._sync()]);
    return calls;
  });
  expect(asked).toBe(1);
  // Switched off so that the page doesn't reconnect by itself, and the failure below comes from
  // the user's tap.
  await page.getByRole('switch', { name: '自动重新连接' }).tap();
  await act(page, 'disconnect').tap();
  // Every attempt fails from now on, so tapping again in the loop leads to the same message.
  await page.evaluate(() => (window.KestroNative!.penConnect = async () => Promise.reject(new Error('忙'))));
  await expect(async () => {
    // A tap right after the button has changed counts as the second tap of a double tap, and is ignored.
    await act(page, 'reconnect').tap();
    await expect(page.getByText('连接失败')).toBeVisible({ timeout: 500 });
  }).toPass();
  // After the failure, the user can both try again and give the card up.
  await expect(act(page, 'forget')).toBeVisible();
  await expect(act(page, 'reconnect')).toBeVisible();
});

test('random faults of the card and its connection: each recording is uploaded completely and once', async ({ page, person, site }) => {
  // The fixed seed gives the same faults in each run, so a failure can be repeated. The products
  // stay far below 2^53 and are exact. In the first step, the seed becomes 382,258,049, which
  // gives event 1, the battery; the next number, 798,788,255, gives 8255 and so a pause of 9255
  // ms.
  let seed = 7919;
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  await page.clock.install();
  await person.openInShell();
  await pair(page);
  // The shell can't renew an expired session.
  site.service.faults.add({ method: 'POST', path: 'records', ...refusal(401, 'UNAUTHORIZED', 'token expired'), times: 2 });
  for (let step = 0; step < 30; step++) {
    await page.evaluate((event) => {
      const { world, press, release, holds } = window.localCard;
      // The order of this list is part of the sequence: `random(8)` picks by position, so adding
      // or moving an entry changes what every run does, and the 8 must match the length.
      const events = [
        () => (world.near = !world.near),
        () => (world.battery = world.battery ? 0 : 60),
        () => (world.bluetooth = !world.bluetooth),
        () => press(),
        release,
        () => holds(40),
        () => (world.breaks += 2),
        () => (world.stalls += 1),
      ];
      return void events[event]!();
    }, random(8));
    // Between 1 and just under 13 seconds, so faults can fall into a connection, a transfer or the
    // time between them.
    await page.clock.runFor(1000 + random(12_000));
    // Reloads after steps 9, 19 and 29, so the page has to continue from what was stored.
    if (step % 10 === 9) await page.reload();
  }
  // All faults are lifted, since the recordings must arrive in the end and not during the faults.
  await page.evaluate(() => void Object.assign(window.localCard.world, { near: true, battery: 60, bluetooth: true, breaks: 0, stalls: 0 }));
  // The last random steps may have left a recording running. It has to end before the list of the
  // card is read.
  await page.evaluate(() => window.localCard.release());
  const onCard = await page.evaluate(() => window.localCard.recordings());
  // Takes off the 44 bytes that a stored file has besides its sound, so the sizes can be compared
  // with those on the card.
  const arrived = () => site.service.shownRecords(person.phone).map(({ id }) => site.service.store.loadAudio(id)!.bytes.length - 44);
  await expect(async () => {
    await page.clock.runFor(10_000);
    // Both lists are sorted in the same way, as the order of arrival doesn't matter. A missing or
    // repeated recording changes the number of entries, and an incomplete one changes its size.
    expect(arrived().sort()).toEqual(onCard.map(({ bytes }) => bytes).sort());
  }).toPass({ timeout: 60_000, intervals: [50] });
});
