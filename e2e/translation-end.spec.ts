/*
 * Checks that an interpreted lecture ends up as one recording of its user, whatever fails on the
 * way: the service, the network, the page or the session. Each test starts from a running lecture
 * whose first sentence is already on the screen. From there, faults of the service, routes of the
 * page and the settings in `speech` cause the trouble. The results are read on two sides: the
 * recordings that the service shows, and the entry `od_talk_unsaved`, in which the page keeps a
 * lecture until it is saved.
 */
import type { Page } from '@playwright/test';
import { dropSockets, openSockets, speech } from '../local/service/sockets';
import { translationsOf } from './archived-talks';
import { expect, storedSession, test } from './site';
import { talkCopied } from './talk-copy';
import { gate, settle } from './timing';
import { giveVoice, speak } from './voice';

test.beforeEach(async ({ page, person }) => {
  speech.tones = true;
  await giveVoice(page);
  // Installed before the app opens, so that its timers belong to this clock. Time still passes by
  // itself, and `runFor` pushes it ahead.
  await page.clock.install();
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.locator('.od-ears')).toBeVisible();
  // The first sentence needs an open connection, or it would be handled as speech during an
  // outage.
  await expect.poll(openSockets).toBe(1);
  await speak(page, [1, 2, 3, 4]);
  // The text may still be provisional here. Tests that need it to be final call `sentenceEnds`
  // first.
  await expect(page.locator('.od-ltseg')).toContainText('one two three four');
});
test.afterEach(() => speech.calm());

/** Waits for the final texts of the first sentence. If the connection were lost before, the service would hear it again. */
const sentenceEnds = (page: Page) => expect(page.locator('.od-ltseg.live')).toHaveCount(0);

/**
 * True while a lock with this prefix is held. Locks are shared by all windows of an origin, so one
 * held by another window counts too.
 */
const isSaving = (page: Page) =>
  page.evaluate(async () => (await navigator.locks.query()).held!.some(({ name }) => name!.startsWith('od-talk-')));

test('a lecture is saved as one recording, though each step of saving it fails once', async ({ page, person, site }) => {
  const records = () => site.service.shownRecords(person.phone).length;
  const save = page.getByRole('button', { name: '保存存档' });
  const refused = site.service.faults.add({ path: 'translate-sessions', method: 'POST', status: 502, times: 1 }).hit;
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('听译完成')).toBeVisible();
  // The fault must have struck before the next line, since a missing message proves nothing while
  // the request is still to come.
  await refused;
  await expect(page.getByText('已自动存档')).toHaveCount(0);

  // The service saves it, but the reply is lost.
  let lost = false;
  await page.route('**/translate-sessions', async (route) => {
    if (lost || route.request().method() !== 'POST') return route.fallback();
    // Set before the request is passed on, so that only one reply is lost and the next attempt
    // goes through.
    lost = true;
    await route.fetch();
    await route.abort();
  });
  await save.tap();
  await expect.poll(() => lost).toBe(true);
  await expect(save).toBeVisible();
  let unanswered = false;
  // The same loss one step later: the service has made the recording, but the page doesn't learn
  // of it. From here on, the count must stay at 1 through all further attempts.
  await page.route('**/kestrix/records', async (route) => {
    if (unanswered || route.request().method() !== 'POST') return route.fallback();
    unanswered = true;
    await route.fetch();
    await route.abort();
  });
  await save.tap();
  await expect.poll(records).toBe(1);
  await expect(save).toBeVisible();
  // The recording exists by now, and only the update of the session fails. Another attempt must
  // finish that step without making a second recording.
  const unchanged = site.service.faults.add({ path: 'translate-sessions/*', method: 'PATCH', status: 500, times: 1 }).hit;
  await save.tap();
  await unchanged;
  expect(records()).toBe(1);
  await expect(save).toBeVisible();
  // Two clicks in quick succession must not start two savings.
  await save.dblclick();
  await expect(page.getByText('已自动存档')).toBeVisible();
  expect(records()).toBe(1);

  await page.getByRole('button', { name: '查看纪要' }).tap();
  await expect(page.locator('[data-proto-state=summary]')).toBeVisible();
  await page.goBack();
  await expect(page.locator('#od-talk-root')).toBeVisible();
  // The list shows sessions of the service. A second row would mean that the first lost reply had
  // led to a second session.
  await expect(page.locator('.od-r')).toHaveCount(1);
  await expect(page.getByText('已存纪要')).toBeVisible();
});

test('a saved lecture opens from its end screen', async ({ page }) => {
  await page.getByRole('button', { name: '结束' }).tap();
  await page.getByRole('button', { name: '查看纪要' }).tap();
  await expect(page.locator('[data-proto-state=summary]')).toContainText('one two three four');
});

test('two lectures that end without a network are both saved once it is back', async ({ page, person, site }) => {
  // Only saving is cut off. The list can still be read, and the speech connection isn't affected
  // by this route.
  await page.route('**/translate-sessions', (route) => (route.request().method() === 'POST' ? route.abort() : route.fallback()));
  // The first lecture ends by leaving its screen, the second by its end button and the choice not
  // to save now. Both must stay on the device.
  await page.goBack();
  await page.getByRole('button', { name: '同声传译' }).tap();
  await expect(page.locator('.od-ears')).toBeVisible();
  await speak(page, [5, 6, 7]);
  await expect(page.locator('.od-ltseg')).toContainText('five six seven');
  await page.getByRole('button', { name: '结束' }).tap();
  await page.getByRole('button', { name: '暂不保存' }).tap();
  await expect(page.locator('#od-talk-root')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('rec'));
  // An attempt still under way could succeed by itself once the routes are gone, and hide that the
  // `online` event does nothing.
  await expect.poll(() => isSaving(page)).toBe(false);
  await page.unrouteAll();
  // The browser was never offline, only the route failed, so the event has to be sent by hand.
  await page.evaluate(() => dispatchEvent(new Event('online')));
  await expect
    .poll(() =>
      site.service
        .shownRecords(person.phone)
        .map(({ segments }) => segments![0]!.text)
        .sort(),
    )
    .toEqual(['five six seven', 'one two three four']);
});

test('a lecture that is interrupted by a reload of the page is saved after the reload', async ({ page, person, site }) => {
  // The second sentence joins the block of the first.
  await sentenceEnds(page);
  await speak(page, [5, 6, 7]);
  // The reload must come after the second sentence has been copied, because the copy is what the
  // next page saves.
  await expect.poll(() => page.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toContain('one two three four five six seven');
  await page.reload();
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text))
    .toEqual(['one two three four five six seven']);
  await expect.poll(() => page.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toBeNull();
});

test('a reload in the middle of a sentence loses none of its recognized words', async ({ page, person, site }) => {
  await sentenceEnds(page);
  // The page copies the text every two seconds: right after a copy, new words would be lost for longest.
  const storedTalks = () => page.evaluate(() => localStorage.getItem('od_talk_unsaved'));
  // Neither this text nor the next is marked as final, so the sentence is still open when the page
  // goes away.
  speech.say({ type: 'subtitle.source', text: 'well' });
  // Asks more often than the usual 100 ms, to come as close as possible to the moment after a
  // copy.
  await expect.poll(storedTalks, { intervals: [50] }).toContain('well');
  speech.say({ type: 'subtitle.source', text: 'well then' });
  await expect(page.locator('#od-ls-live')).toContainText('well then');
  const address = page.url();
  // The manifest has the same origin but runs no app. Storage can be changed here without the app
  // writing to it in between.
  await page.goto('/odalen/manifest.json');
  // A busy page also stores the audio, and its new text would replace these words. It is silent, for nobody spoke them.
  await page.evaluate(() => new Promise((resolve) => (indexedDB.deleteDatabase('od_unheard_speech').onsuccess = resolve)));
  await page.goto(address);
  // The words may end up in one segment or in several, so all texts are joined before the search.
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments!.map(({ text }) => text).join(' ')))
    .toEqual([expect.stringContaining('well then')]);
});

test('a lecture interrupted by a reload is saved even where the browser denies IndexedDB', async ({ page, person, site }) => {
  // Takes effect at the next load only: the running page keeps its database, and the reloaded one
  // is denied it.
  await page.addInitScript(() =>
    Object.defineProperty(window, 'indexedDB', {
      // Merely reading the property throws, so the app fails before it can call `open`.
      get: () => {
        throw new DOMException('denied', 'SecurityError');
      },
    }),
  );
  await expect.poll(() => page.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toContain('one two three four');
  await page.reload();
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text))
    .toEqual(['one two three four']);
});

test('a saved lecture isn’t saved again when a killed browser brings back its deleted copy', async ({ page, person, site }) => {
  const storedTalks = () => page.evaluate(() => localStorage.getItem('od_talk_unsaved'));
  await expect.poll(storedTalks).toContain('one two three four');
  // The text is put back later, as if its deletion had never reached the disk.
  const onDisk = await storedTalks();
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('已自动存档')).toBeVisible();
  const address = page.url();
  // Transactions run in order: after this one, the copy in the database is deleted too.
  await page.evaluate(() => new Promise((resolve) => {
    const opening = indexedDB.open('kx_own');
    opening.onsuccess = () => (opening.result.transaction('texts', 'readwrite').oncomplete = resolve);
  }));
  await page.goto('/odalen/manifest.json');
  await page.evaluate((talk) => {
    localStorage.setItem('od_talk_unsaved', talk!);
    localStorage.removeItem('kx_own_copies');
  }, onDisk);
  await page.goto(address);
  // Once the entry is gone, the app has dealt with the restored copy. `settle` then lets a wrongly
  // repeated request arrive before the recordings are counted.
  await expect.poll(storedTalks).toBeNull();
  await settle(page);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('speech during an outage is recognized and translated after a reload of the page', async ({
  page, person, site,
}) => {
  await sentenceEnds(page);
  // Set before the sockets drop, so that the first attempt to reconnect already meets it. A minute
  // is longer than this test waits, and the next words reach no service.
  speech.openingMs = 60_000;
  dropSockets();
  await speak(page, [5, 6, 7]);
  await talkCopied(page);
  speech.openingMs = 0;
  await page.reload();
  // One lecture with two pairs of text and translation: the sentence from before the outage, and
  // the one recovered from the stored sound.
  await expect.poll(() => translationsOf(site, person)).toEqual([[['one two three four', '一二三四'], ['five six seven', '五六七']]]);
});

test('a sentence that an outage cut off from its translation is translated after a reload, with those before it', async ({
  page, person, site,
}) => {
  await sentenceEnds(page);
  // The service sends the recognized sentence as final, but no translation follows before the
  // connection drops.
  speech.say({ type: 'subtitle.source', text: 'not today', isFinal: true });
  await expect(page.locator('#od-ls-live')).toContainText('not today');
  speech.openingMs = 60_000;
  dropSockets();
  await expect(page.locator('.od-ltseg:not(.live)')).toContainText('four not today');
  await talkCopied(page);
  const address = page.url();
  await page.goto('/odalen/manifest.json');
  // Before, the page could still connect, and translate the sentence alone.
  speech.openingMs = 0;
  await page.goto(address);
  // The prefix `[zh]` marks a translation made from text instead of sound. It stands before the
  // whole block, so the first four words were translated again together with the last two.
  await expect.poll(() => translationsOf(site, person)).toEqual([[['one two three four not today', '[zh] one two three four not today']]]);
});

test('speech during an outage stays stored for hours, though the app is opened again without a network', async ({
  page, person, site,
}) => {
  await sentenceEnds(page);
  speech.openingMs = 60_000;
  dropSockets();
  await speak(page, [5, 6, 7]);
  await talkCopied(page);
  const address = page.url();
  await page.goto('/odalen/manifest.json');
  await page.evaluate(async () => {
    // An id begins with the time of the lecture in milliseconds. Three hours are 3 × 3,600,000 =
    // 10,800,000 ms, so the new id makes the lecture that much older.
    const hoursAgo = `${Date.now() - 3 * 3_600_000}-0.5`;
    const [talk] = JSON.parse(localStorage.getItem('od_talk_unsaved')!);
    localStorage.setItem('od_talk_unsaved', JSON.stringify([{ ...talk, id: hoursAgo }]));
    const database = await new Promise<IDBDatabase>((resolve) => {
      const opening = indexedDB.open('od_unheard_speech');
      opening.onsuccess = () => resolve(opening.result);
    });
    const store = database.transaction('speech', 'readwrite').objectStore('speech');
    const all = store.getAll();
    // The code after this wait still runs within the success event, while the transaction is
    // active. Waiting for anything else before the `put` calls would let the transaction end.
    await new Promise((resolve) => (all.onsuccess = resolve));
    // The stored sound names its lecture by id. It has to get the new id too, or it would belong
    // to none.
    for (const speech of all.result) store.put({ ...speech, talk: hoursAgo });
    await new Promise((resolve) => (store.transaction.oncomplete = resolve));
  });
  // The second pair of asterisks also covers addresses with a query or a further path, so reading
  // the list fails as well.
  await page.route('**/translate-sessions**', (route) => route.abort());
  await page.goto(address);
  await expect.poll(() => isSaving(page)).toBe(true);
  // The attempt must be seen to begin, above, and then to end. Its pauses pass on the page's
  // clock, which each round pushes 5 s ahead.
  await expect(async () => {
    await page.clock.runFor(5000);
    expect(await isSaving(page)).toBe(false);
  }).toPass();
  speech.openingMs = 0;
  await page.unrouteAll();
  await page.reload();
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments!.map(({ text }) => text)))
    .toEqual([['one two three four', 'five six seven']]);
});

test('a lecture left while its last words are awaited is saved once, and appears in the open list of talks', async ({
  page, person, site,
}) => {
  // Final texts now take a second, which leaves time to see the screen that waits for them.
  speech.finalMs = 1000;
  const line = gate();
  // Without `times`, the fault holds each such request until the gate opens, not just the first.
  site.service.faults.add({ path: 'translate-sessions', method: 'POST', until: line.opened });
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('正在整理最后几句…')).toBeVisible();
  await expect(page.getByText('正在收听')).toBeHidden();
  // Prepared before the navigation that causes the request, since a quick reply would otherwise be
  // missed.
  const read = page.waitForResponse('**/translate-sessions?**');
  await page.evaluate(() => window.__kxNavigateTo('talk-records'));
  await read;
  await expect(page.locator('#od-rc-list')).toHaveText('1 段翻译已保留在本机，稍后自动存档');
  line.open();
  // The list isn't opened again: it has to replace its notice with the saved lecture by itself.
  await expect(page.locator('#od-rc-count')).toHaveText('共 1 条');
  await expect(page.locator('#od-rc-list')).not.toContainText('已保留在本机');
  const records = () => site.service.shownRecords(person.phone).length;
  await expect.poll(records).toBe(1);
  // Gives a second attempt the time to happen before the recordings are counted again.
  await page.clock.runFor(5000);
  await settle(page);
  expect(records()).toBe(1);
});

test('a lecture ended during an outage is saved with all its words once the network is back', async ({
  page, site, person, context,
}) => {
  await sentenceEnds(page);
  // A sentence that is recognized, but not translated yet.
  speech.say({ type: 'subtitle.source', text: 'well', isFinal: true });
  await expect(page.locator('#od-ls-live')).toContainText('well');
  await context.setOffline(true);
  // Being offline prevents new connections. The existing one is ended explicitly, so that the
  // outage starts at a definite moment.
  dropSockets();
  await speak(page, [5, 6, 7]);
  const end = page.getByRole('button', { name: '结束' });
  await end.tap();
  // The button has to be gone first. Otherwise, the second tap could hit it before the first has
  // taken effect.
  await expect(end).toHaveCount(0);
  await expect(page.getByText('正在重连')).toBeVisible();
  // After a while, a second tap leaves without waiting.
  await end.tap();
  await context.setOffline(false);
  await expect(page.getByText('已存纪要')).toBeVisible();
  const [record] = site.service.shownRecords(person.phone);
  // The first block joins two translations: `一二三四` came during the lecture, and `[zh] well` was
  // added afterwards from the text. The second block was spoken offline and recognized later from
  // its sound.
  expect(record!.segments!.map(({ text, trans }) => [text, trans])).toEqual([
    ['one two three four well', '一二三四[zh] well'],
    ['five six seven', '五六七'],
  ]);
});

test('a lecture whose connection fails at the start is saved once the network is back', async ({
  page, site, person, context,
}) => {
  test.setTimeout(60_000);
  await sentenceEnds(page);
  await page.goBack();
  await expect(page.getByText('已存纪要')).toBeVisible();
  // The network fails while the service is still accepting the connection.
  speech.openingMs = 400;
  // Waits for the start of the connection, not for its acceptance, which takes 400 ms. Going
  // offline right after it falls into that gap.
  const connection = page.waitForEvent('websocket');
  await page.getByRole('button', { name: '同声传译' }).tap();
  await connection;
  await context.setOffline(true);
  await expect(page.locator('#od-ls-flow')).toBeVisible();
  await speak(page, [5, 6, 7]);
  await page.getByRole('button', { name: '结束' }).tap();
  // Timers of the page that are due within eight seconds fire now, while the network is still
  // away.
  await page.clock.runFor(8000);
  await context.setOffline(false);
  await expect
    .poll(() =>
      site.service
        .shownRecords(person.phone)
        .map(({ segments }) => segments![0]!.text)
        .sort(),
    )
    .toEqual(['five six seven', 'one two three four']);
});

test('a sentence left untranslated by an outage is translated into the language that was chosen at the time', async ({
  page, site, person, context,
}) => {
  await sentenceEnds(page);
  speech.say({ type: 'subtitle.source', text: 'well', isFinal: true });
  await expect(page.locator('#od-ls-live')).toContainText('well');
  await context.setOffline(true);
  dropSockets();
  await expect(page.getByText('正在重连')).toBeVisible();
  await page.getByRole('button', { name: '语言：English 译成 中文' }).tap();
  await page.getByRole('dialog', { name: '对方说（识别语言）' }).getByText('English', { exact: true }).tap();
  // The target becomes Japanese only after the sentence was spoken. The result must still carry
  // `[zh]`, the language chosen when it was said.
  await page.getByRole('dialog', { name: '译成' }).getByText('日本語', { exact: true }).tap();
  // The late translation is then still under way when the lecture is ended, and must nevertheless
  // be in the recording.
  site.service.faults.add({ path: 'translate/text', delayMs: 1000 });
  await context.setOffline(false);
  await expect(page.getByText('正在重连')).toHaveCount(0);
  await page.getByRole('button', { name: '结束' }).tap();
  await expect(page.getByText('已自动存档')).toBeVisible();
  const [record] = site.service.shownRecords(person.phone);
  expect(record!.segments!.map(({ text, trans }) => [text, trans])).toEqual([['one two three four well', '一二三四[zh] well']]);
});

test('a lecture whose archiving failed is archived at the next visit', async ({ page, person, site }) => {
  // The session itself is accepted. Only the step that turns it into a recording fails, once, so
  // the next visit can succeed.
  site.service.faults.add({ path: 'records', method: 'POST', status: 502, times: 1 });
  await page.goBack();
  await expect(page.locator('.od-r')).toContainText('未存档');
  // The service has it: only its archiving has failed.
  await expect(page.getByText('已保留在本机')).toHaveCount(0);
  // Leaving the list and coming back is the next visit, without a reload of the page.
  await page.locator('.phone-bottombar [data-proto-go=rec]').tap();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await expect(page.getByText('已存纪要')).toBeVisible();
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  expect(await page.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toBeNull();
});

test('a lecture that the service deleted before it was archived is saved again from the device', async ({ page, person, site }) => {
  site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
  await page.goBack();
  const storedTalks = () => page.evaluate(() => localStorage.getItem('od_talk_unsaved') ?? '');
  // The entry now names a session, so the page believes that the service has the lecture. This
  // belief must not keep it from saving again.
  await expect.poll(storedTalks).toContain('"session"');
  const address = page.url();
  await page.goto('/odalen/manifest.json');
  // The service deletes talks that aren't archived within a week.
  site.service.store.account(person.phone).shelves['translate-sessions'] = [];
  await page.evaluate(() => {
    const [talk] = JSON.parse(localStorage.getItem('od_talk_unsaved')!);
    // Eight days are 8 × 86,400,000 = 691,200,000 ms, just past the week.
    localStorage.setItem('od_talk_unsaved', JSON.stringify([{ ...talk, id: `${Date.now() - 8 * 86_400_000}-0.5` }]));
  });
  // The fault has no `times` and lasted until here, so the lecture couldn't be archived before it
  // was deleted.
  site.service.faults.clear();
  await page.goto(address);
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text))
    .toEqual(['one two three four']);
  await expect.poll(storedTalks).toBe('');
  const { created_at, metadata } = site.service.shownRecords(person.phone)[0]!;
  // The recording is created now but has to keep the time of the lecture. The distance is rounded
  // to days, since the test itself takes some seconds.
  const lateMs = new Date(created_at!).getTime() - new Date(metadata!.recorded_at!).getTime();
  expect(Math.round(lateMs / 86_400_000)).toBe(8);
});

test('a lecture that another window has saved meanwhile isn’t saved twice', async ({ page, person, site, context }) => {
  const sessions = () => site.service.store.account(person.phone).shelves['translate-sessions'] as unknown[];
  site.service.faults.add({ path: 'translate-sessions', method: 'POST', status: 502, times: 1 });
  await page.getByRole('button', { name: '结束' }).tap();
  const save = page.getByRole('button', { name: '保存存档' });
  await expect(save).toBeVisible();
  const other = await context.newPage();
  // The new window shares the storage, and with it the session and the unsaved lecture, which it
  // saves without a tap.
  await other.goto(page.url());
  await expect.poll(() => other.evaluate(() => localStorage.getItem('od_talk_unsaved'))).toBeNull();
  await page.bringToFront();
  // This window still offers to save, as it did before the other one acted.
  await save.tap();
  await expect(page.getByText('已自动存档')).toBeVisible();
  // Sessions are counted apart from recordings, because a second session could exist without a
  // second recording.
  expect(sessions()).toHaveLength(1);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a lecture that is still being saved isn’t saved again by another window', async ({
  page, person, site, context,
}) => {
  const line = gate();
  // The route belongs to this page only. The other window could save freely, so nothing but the
  // app itself keeps it from doing so.
  await page.route('**/translate-sessions', async (route) => {
    if (route.request().method() === 'POST') await line.opened;
    await route.fallback();
  });
  const other = await context.newPage();
  await other.goto('/odalen/manifest.json');
  await page.bringToFront();
  await page.goBack();
  await other.goto('/odalen/app/');
  await other.waitForFunction(() => 'kxTxHero' in window);
  // The other window gets the time to make its mistake while the saving is held, and once more
  // after the gate has opened.
  await settle(other);
  line.open();
  // The list was read before the lecture was saved.
  await expect(page.getByText('已存纪要')).toBeVisible();
  await settle(other);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a lecture that still runs in another window isn’t saved by this one', async ({ page, person, site, context }) => {
  const other = await context.newPage();
  await giveVoice(other);
  await other.goto('/odalen/app/');
  // The lecture starts in the second window while the first one is still running in this window.
  await other.evaluate(() => window.__kxNavigateTo('talk-listen'));
  await expect(other.locator('.od-ears')).toBeVisible();
  await speak(other, [5, 6, 7]);
  await expect(other.locator('.od-ltseg:not(.live)')).toContainText('five six seven');
  await page.bringToFront();
  await page.goBack();
  await expect(page.getByText('已存纪要')).toBeVisible();
  await settle(page);
  const texts = () => site.service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text).sort();
  // Only this window's lecture may be there. The other one follows when its own window leaves it.
  expect(texts()).toEqual(['one two three four']);
  await other.bringToFront();
  await other.goBack();
  await expect.poll(texts).toEqual(['five six seven', 'one two three four']);
});

/**
 * The flag tells whether connections are accepted before they end. If not, the route passes them
 * on, and the service itself turns away the ended session.
 */
const REFUSALS = [['refuses connections', false], ['closes each connection', true]] as const;
for (const [how, accepts] of REFUSALS) test(`session over, service ${how}: the sign-in form appears, then the lecture is saved`, async ({
  page, person, site,
}) => {
  await sentenceEnds(page);
  let isRefused = accepts;
  await page.routeWebSocket(/translate-stream/, (line) => {
    // The page first sees an open connection, which closes after 50 ms with code 1008, the
    // standard's code for a violated policy.
    if (isRefused) setTimeout(() => line.close({ code: 1008 }), 50);
    else line.connectToServer();
  });
  const line = gate();
  // Holds the reply to the question who is signed in. The test goes on once that question has been
  // asked, with the words of the outage already spoken.
  const asked = site.service.faults.add({ path: 'auth/me', until: line.opened }).hit;
  site.service.store.endSessions(site.service.store.account(person.phone).user.id);
  dropSockets();
  await speak(page, [5, 6, 7]);
  await asked;
  // Changed before the reply is released, so that connections made after the sign-in reach the
  // service.
  isRefused = false;
  line.open();
  await page.getByLabel('我已阅读并同意').check();
  await page.getByLabel('请输入手机号').fill(person.phone);
  await page.getByLabel('短信验证码').fill('123456');
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect
    .poll(() => site.service.shownRecords(person.phone).map(({ segments }) => segments!.map(({ text }) => text)))
    .toEqual([['one two three four', 'five six seven']]);
});

test('a lecture is never saved for another user who signs in during it', async ({ page, person, site, context }) => {
  const { service } = site;
  const other = await context.newPage();
  await other.goto('/odalen/manifest.json');
  const signIn = (phone: string) => {
    const session = storedSession(service.store.startSession(service.store.account(phone)));
    // Writing from another window sends storage events to the lecture's page, which is how it can
    // notice the new user. `void` keeps the storage object from being returned.
    return other.evaluate((stored) => void Object.assign(localStorage, stored), session);
  };
  // Numbers of test users carry the worker's index after the first two digits. This one would need
  // index 900, so it stays apart from them.
  const somebody = '13900000001';
  // The page reloads by itself when the user changes. The wait has to exist before the sign-in
  // that causes it.
  const restarted = page.waitForEvent('load');
  await signIn(somebody);
  await restarted;
  await page.waitForFunction(() => 'kxTxHero' in window);
  // Time in which the lecture could wrongly be saved for the new user.
  await page.clock.runFor(5000);
  await settle(page);
  expect(service.shownRecords(somebody)).toEqual([]);
  await signIn(person.phone);
  // The lecture has stayed on the device in the meantime, and is saved once its own user is back.
  await expect.poll(() => service.shownRecords(person.phone).map(({ segments }) => segments![0]!.text)).toEqual(['one two three four']);
  expect(service.shownRecords(somebody)).toEqual([]);
});
