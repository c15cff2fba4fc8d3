/*
 * Checks in a browser that what one user leaves in a page is neither shown nor sent for the next,
 * and that it returns with its owner. Both accounts get data of the same shape, but the first
 * user's texts share one mark, so finding a leak means searching the document, the browser's
 * storage and the requests for it. The handover has a fixed order: holdPage flags the window,
 * signOut ends with the consent ticked, and signIn relies on both. Two shorter tests use a second
 * tab with the same storage.
 */
import type { Locator, Page, Route } from '@playwright/test';
import { carryOut, workOf } from '../local/service/agent';
import { notify } from '../local/service/notifications';
import { silence } from '../local/service/silence';
import { learnedOf } from '../local/service/recollection';
import type { Account } from '../local/service/store';
import { scanLater } from './upload-queue';
import { control, record } from './recorder';
import { expect, test } from './site';
import { frames, gate, watchRequests } from './timing';

// A recording that exists only in the page's memory blocks reloads: the next user signs in on the same page.

// Some of the tests visit all screens.
test.describe.configure({ timeout: 120_000 });

/** Part of every text of the first user, and of no other. */
const MARK = '甲方机密';
/** A person and a topic in the recordings of both users. */
const COMMON = { person: '王总', topic: '路线图' };

/** Adds an example of everything that the service stores for a user, with a mark in each text. */
function furnish(account: Account, mark: string): void {
  const { id } = account.user;
  const common = { source: 'manual', confidence: 1, muted: false };
  Object.assign(account.user, { display_name: `${mark}名`, occupation: `${mark}职`, bio: `${mark}介` });
  for (const place of [1, 2]) {
    // The ids end in 1 and 2, and the times lie one and two hours back, so the first entry is the
    // newer one. The shared person and topic carry no mark: both users can open them, and any
    // marked text found there belongs to the first user.
    account.records.push({
      final: {
        id: `${id}-${place}`, title: `${mark}会议${place}`, status: 'done', enrichment_status: 'done', duration_sec: 60,
        created_at: new Date(Date.now() - place * 3_600_000).toISOString(),
        summary: `${mark}纪要`, transcript: `${mark}第一句。`, decisions: [`${mark}决策`], tags: [`${mark}签`],
        segments: [{ speaker: `${mark}甲`, text: `${mark}第一句。`, start_sec: 0, end_sec: 3 }],
        metadata: { diarization: { speakers: 2 } },
        todos: [{ title: `${mark}待办`, owner: COMMON.person, due: '2020-01-01', risk_level: 'L2' }],
        people: [COMMON.person, `${mark}小王`], topics: [COMMON.topic, `${mark}话题`],
      },
    });
  }
  carryOut(account, { prompt: `${mark}整理并起草邮件` });
  workOf(account).projects.push({ name: `${mark}项目`, confirmed_at: Date.now() });
  workOf(account).events.push({ title: `${mark}日程`, when: new Date().toISOString(), with_who: [COMMON.person], duration_min: 30 });
  learnedOf(account).preferences.push({ ...common, id: `${id}-p`, kind: 'critic_rule', statement: `${mark}偏好` });
  for (const kind of ['follow_up_overdue_commitment', 'follow_up']) {
    learnedOf(account).initiatives.push({
      id: `${id}-${kind}`,
      kind,
      title: `${mark}跟进`,
      target: { person_name: COMMON.person },
      draft_body: `${mark}草稿`,
      status: 'pending',
    });
  }
  notify(account, { category: 'system', title: `${mark}消息` });
  // The list starts with one marked term. The first test adds another and later expects exactly
  // these two, in this order.
  account.shelves['vocab'] = { packs: [], terms: [`${mark}词`], base_count: 1200 };
  account.shelves['translate-sessions'] = ['text', 'conversation', 'listen'].map((kind) => ({
    id: `${id}-${kind}`,
    kind,
    title: `${mark}译`,
    created_at: Date.now(),
    archived: false,
    record_id: null,
    lang_pair: 'zh:en',
    segments: [{ src: `${mark}原文`, dst: `${mark}译文` }],
  }));
}

const go = (page: Page, name: string, of?: string) => page.evaluate(([to, about]) => window.__kx_app._switchTo(to!, about), [name, of]);

/** Visits every screen except those that open the microphone. */
async function forEachScreen(page: Page, look: () => Promise<unknown>): Promise<void> {
  // The names come from the document itself, so a screen added to the page is visited without a
  // change here.
  const names = await page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.phone-view')].map(({ dataset }) => dataset.protoState!),
  );
  for (const name of names.filter((one) => one !== 'talk-live' && one !== 'talk-listen')) {
    // The person screen gets a name to show; the others are opened without an argument.
    await go(page, name, name === 'person' ? COMMON.person : undefined);
    await look();
  }
}

type Sheet = 'messages' | 'person' | 'topic' | 'search' | 'profile' | 'report' | 'words' | 'reflection';

function openSheet(page: Page, name: Sheet): Promise<void> {
  return page.evaluate(([sheet, person, topic]) => {
    const { __kx_app: app } = window;
    // The mapped type demands an opener for each member of Sheet, so a name added to the union
    // without one doesn't compile.
    const ways: { [name in Sheet]: () => unknown } = {
      messages: () => app.openMessages(),
      person: () => app._openPersonDrill(person),
      topic: () => app._openTopicDrill(topic),
      search: () => app.openGlobalSearch(),
      profile: () => window.kxOpenEditProfile(),
      report: () => window.kxReportContent(),
      // The non-null assertion is a precondition: a recording must be active before this sheet is
      // opened.
      words: () => app._editTranscript(app.activeRecord!),
      reflection: () => app._openReflectionDrawer({ kind: 'pattern', text: topic }),
    };
    // The result is dropped, so the call returns before an asynchronous opener has finished.
    // Callers have to wait for the sheet or for something in it.
    void ways[sheet]();
  }, [name, COMMON.person, COMMON.topic] as const);
}

const nothingIsOpen = (page: Page) => expect(page.locator('[data-kx-overlay]')).toHaveCount(0);

/**
 * Insists on exactly one overlay before acting and on none afterwards, so a sheet left over from
 * an earlier step fails here instead of disturbing the next one. Leaving with Escape means that
 * text typed by `act` isn't submitted.
 */
async function inSheet(page: Page, name: Sheet, act: () => Promise<unknown>): Promise<void> {
  await openSheet(page, name);
  await expect(page.locator('[data-kx-overlay]')).toHaveCount(1);
  await act();
  await page.keyboard.press('Escape');
  await nothingIsOpen(page);
}

/** Runs `act` on two fields of the open recording whose texts are never sent: a question and a speaker's name. */
async function inRecordingFields(page: Page, act: (field: Locator, text: string) => Promise<unknown>): Promise<void> {
  // The same steps serve to fill the fields and, after the owner's return, to check them, so the
  // expected texts can't drift apart from the typed ones.
  await page.getByRole('tab', { name: '问答' }).tap();
  await act(page.getByLabel('问这段录音…'), `${MARK}再问`);
  await page.getByRole('tab', { name: '转写' }).tap();
  await page.getByRole('button', { name: '改名' }).tap();
  // The label is the speaker's name that furnish gives to the first user's recordings, so this
  // works only with one of those open.
  await act(page.getByLabel(`${MARK}甲`), `${MARK}张三`);
  await page.keyboard.press('Escape');
  await nothingIsOpen(page);
}

/** The places where the page shows or stores a text of the first user, except entries under that user's id. */
function traces(page: Page, { user }: Account): Promise<string[]> {
  return page.evaluate(async ([text, owner]) => {
    const found: string[] = [];
    const look = (where: string, kept: string | null) => {
      // A null value counts as not found. A match at position 75 reports characters 15 to 94, and
      // one at position 10 starts at 0, so the message shows what surrounds the mark.
      const place = kept?.indexOf(text!) ?? -1;
      if (place >= 0) found.push(`${where}: ${kept!.slice(Math.max(0, place - 60), place + 20)}`);
    };
    for (const element of document.querySelectorAll<HTMLInputElement>('*')) {
      const view = element.closest<HTMLElement>('.phone-view')?.dataset.protoState ?? 'page';
      // Only an element's own attributes and direct child nodes are read, so a text isn't reported
      // again for each ancestor. Child elements have a null nodeValue, which `look` ignores.
      for (const { nodeValue } of [...element.attributes, ...element.childNodes]) look(view, nodeValue);
      // Typed text lives in the value property and not in the attributes or child nodes, so it
      // needs its own look. Elements without a value yield the string "undefined", which can't
      // match.
      look(`a field of ${view}`, String(element.value));
    }
    for (const storage of [localStorage, sessionStorage]) {
      // Entries whose key names the owner are allowed to stay: this is how unsent work waits for
      // its user's return.
      for (const [key, value] of Object.entries(storage)) if (!key.includes(owner)) look(key, value);
    }
    const answerOf = <Answer>(request: IDBRequest<Answer>) =>
      new Promise<Answer>((resolve) => (request.onsuccess = () => resolve(request.result)));
    for (const { name = '' } of await indexedDB.databases()) {
      const db = await answerOf(indexedDB.open(name));
      for (const store of db.objectStoreNames) {
        const all = db.transaction(store).objectStore(store);
        // Both requests are made before the first wait, while the transaction is still active.
        // Both answers come in key order, so the key at a position belongs to the row at the same
        // position.
        const [keys, rows] = await Promise.all([answerOf(all.getAllKeys()), answerOf(all.getAll())]);
        // Key and row are joined into one string, so the owner's id in either of them exempts the
        // entry.
        for (const row of rows.map((one, place) => JSON.stringify([keys[place], one]))) if (!row.includes(owner)) look(name, row);
      }
      // An open connection would block the page from upgrading or deleting this database.
      db.close();
    }
    return found;
  }, [MARK, user.id] as const);
}

/** Makes a recording that can be neither uploaded nor stored. From then on, the page is never reloaded. */
async function holdPage(page: Page): Promise<void> {
  await go(page, 'rec');
  await record(page, 1);
  // Replaces both writing methods for every object store of this page, and the change lasts as
  // long as the document does. The recording is made first, and only the attempt to keep it at the
  // end fails.
  await page.evaluate(() => {
    IDBObjectStore.prototype.put = IDBObjectStore.prototype.add = () => {
      throw new DOMException('disk full', 'QuotaExceededError');
    };
  });
  // Only the upload fails; other methods fall through to routes registered earlier. The newest
  // route runs first, so in the first test this reply takes precedence over the aborting route set
  // for the import.
  await page.route('**/records', (route) => (route.request().method() === 'POST' ? route.fulfill({ status: 502 }) : route.fallback()));
  await control(page, 'done').tap();
  await expect(page.getByText('录音还没有上传')).toBeVisible();
  await page.getByRole('button', { name: '关闭', exact: true }).tap();
  // A reload would discard this property along with the window, which is how signIn notices one.
  await page.evaluate(() => Object.assign(window, { isSamePage: true }));
}

/**
 * Ends on the sign-in form with the consent ticked. signIn doesn't tick it, so the two belong
 * together.
 */
async function signOut(page: Page): Promise<void> {
  await openSheet(page, 'profile');
  await page.getByRole('button', { name: '退出登录' }).tap();
  await page.getByLabel('我已阅读并同意').check();
}

/**
 * Expects the form as signOut leaves it, and a page on which holdPage has run: without the flag
 * set there, the last check fails.
 */
async function signIn(page: Page, { user }: Account): Promise<void> {
  await page.getByLabel('请输入手机号').fill(user.phone);
  await page.getByLabel('短信验证码').fill('123456');
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  expect(await page.evaluate(() => 'isSamePage' in window)).toBe(true);
}

/**
 * Playwright sets up a fixture only for tests that name it. The last test names neither, so these
 * accounts aren't furnished for it.
 */
const testTwoUsers = test.extend<{ first: Account; second: Account }>({
  first: async ({ person, site }, use) => {
    const account = site.service.store.account(person.phone);
    furnish(account, MARK);
    await use(account);
  },
  second: async ({ person, site }, use) => {
    // Replaces the first three digits and keeps the rest, so the second number follows from the
    // first and differs between persons as theirs do.
    const account = site.service.store.account(`139${person.phone.slice(3)}`);
    furnish(account, '乙');
    await use(account);
  },
});

/** Collects the requests that contain data of the first user. */
function watchSent(page: Page, { user }: Account): string[] {
  // The returned array keeps growing while the page runs, so it has to be compared at the end of a
  // test. Start watching only after the first user has signed out, or that user's own requests are
  // collected too.
  const sent: string[] = [];
  page.on('request', (request) => {
    // Browsers percent-encode the mark in a URL, so it is decoded before the search.
    const said = `${decodeURIComponent(request.url())} ${request.postData() ?? ''}`;
    if (said.includes(MARK) || said.includes(user.id)) sent.push(said);
  });
  return sent;
}

testTwoUsers('the next user of a page sees no data of the previous one, whose unsent work is there again after signing in', async ({
  page, person, first, second,
}) => {
  const settled = watchRequests(page);
  await person.open();
  await page.waitForFunction(() => '__kxPending' in window);
  // Visiting the screens as the first user lets the page load and keep that user's data; otherwise
  // there would be little to find later.
  await forEachScreen(page, settled);

  // Texts that are sent, and texts that aren't.
  await go(page, 'chat');
  await page.locator('#kx-chat-input').fill(`${MARK}问过`);
  await page.locator('#kx-chat-send').tap();
  await expect(page.locator('#kx-chat-msgs')).toContainText('这是本地服务的示例回答');
  // Set only after the first answer has appeared. This leaves three cases behind: a question with
  // an answer, one whose request failed, and one that was never sent.
  await page.route('**/agent/chat/stream', (route) => route.abort());
  await page.locator('#kx-chat-input').fill(`${MARK}没有回答`);
  await page.locator('#kx-chat-send').tap();
  await page.locator('#kx-chat-input').fill(`${MARK}要问`);
  await go(page, 'talk');
  await page.locator('#od-home-text').fill(`${MARK}要译`);
  await go(page, 'vocab');
  // Only saving fails, so the new term stays pending until its owner is back.
  await page.route('**/vocab', (route) => (route.request().method() === 'PUT' ? route.abort() : route.fallback()));
  await page.locator('#kx-vt-input').fill(`${MARK}新词`);
  await page.getByRole('button', { name: '添加', exact: true }).tap();
  await expect(page.getByText('正在保存')).toBeVisible();
  await inSheet(page, 'report', () => page.locator('.kx-rep-note').fill(`${MARK}举报`));
  await inSheet(page, 'reflection', () => page.locator('#kx-refl-input').fill(`${MARK}反思`));
  await inSheet(page, 'words', () => page.locator('#kx-tx-edit').fill(`${MARK}改过`));
  await go(page, 'summary', first.records[0]!.final.id);
  await inRecordingFields(page, (field, text) => field.fill(text));
  // The wait starts before the click that opens the chooser, so the event can't be missed.
  const chooser = page.waitForEvent('filechooser');
  await page.evaluate(() => window.__kxImport.pick('home'));
  await (await chooser).setFiles({ name: '讲座.wav', mimeType: 'audio/wav', buffer: silence(3) });
  await page.route('**/records', (route) => (route.request().method() === 'POST' ? route.abort() : route.fallback()));
  await page.getByRole('button', { name: '导入 1 个文件' }).tap();
  await nothingIsOpen(page);
  for (const name of ['person', 'topic'] as const) await inSheet(page, name, settled);
  await openSheet(page, 'search');
  await page.locator('#kx-gsearch-input').fill(MARK);
  await page.locator('#kx-gsearch-results .kx-gsearch-item').first().tap();
  // Comes after the import, because from here on every IndexedDB write in this page throws.
  await holdPage(page);
  await go(page, 'me');
  await openSheet(page, 'messages');
  await expect(page.getByRole('dialog')).toContainText(`${MARK}消息`);
  await page.keyboard.press('Escape');
  // Each adds a step back, which the next user could take.
  for (const name of ['小王', '小李']) await go(page, 'person', MARK + name);
  // Both ids are read before the deletion, which changes the list. The first recording keeps the
  // unsent texts that are checked at the end.
  const [words, deleted] = first.records.map(({ final }) => final.id) as [string, string];
  // The page gives a deletion up after some failures: this one fails only when its user has left.
  const hasLeft = gate();
  await page.route(`**/records/${deleted}`, async (route) => {
    if (route.request().method() !== 'DELETE') return route.fallback();
    await hasLeft.opened;
    return route.abort();
  });
  await page.evaluate((id) => window.__kx_app.deleteRecord({ id }), deleted);
  await page.locator('.kx-cfm-ok').tap();
  const followUps = page.locator('#kx-bb-init-badge');
  // A visible number before signing out gives the later check for a hidden badge its meaning.
  await expect(followUps).toHaveText('1');
  await signOut(page);
  // The held deletion fails now, with its user gone. It still has to happen after the return,
  // which the final list of titles shows.
  hasLeft.open();
  // At once: the next user's own number may take long to come.
  await expect(followUps).toHaveAttribute('hidden');

  const sent = watchSent(page, first);
  const found: string[] = [];
  // Without replies, the screens show what the page has stored.
  await page.route('**/api/v1/**', (route) => (route.request().method() === 'GET' ? route.abort() : route.fallback()));
  await signIn(page, second);
  await expect(followUps).toBeHidden();
  // One step back skips everything that the first user had opened.
  await page.evaluate(() => history.back());
  // Going back is asynchronous, hence the polling. A missing state gives undefined, which isn't
  // accepted as depth 0.
  await expect.poll(() => page.evaluate(() => (history.state as { kxDepth?: number } | null)?.kxDepth)).toBe(0);
  found.push(...(await traces(page, first)));
  await forEachScreen(page, async () => found.push(...(await traces(page, first))));
  // Removes just the route with this pattern. Those that stop chat, vocabulary and uploads have
  // patterns of their own and stay.
  await page.unroute('**/api/v1/**');
  // Looks before and after the replies, since fresh data could overwrite an old text that was
  // visible for a moment.
  const look = async () => {
    found.push(...(await traces(page, first)));
    await settled();
    found.push(...(await traces(page, first)));
  };
  await forEachScreen(page, look);
  // The sheet for editing a transcript needs an active recording, which must now be one of the
  // second user's.
  await go(page, 'summary', second.records[0]!.final.id);
  await settled();
  const sheets = ['messages', 'person', 'topic', 'search', 'profile', 'report', 'words', 'reflection'] as const;
  for (const name of sheets) await inSheet(page, name, look);
  // The same place can turn up in several rounds. Comparing the whole set makes a failure list
  // every place at once.
  expect([...new Set(found)]).toEqual([]);
  expect(sent).toEqual([]);

  await signOut(page);
  // Has to precede signing in, so that the held-back work can reach the service this time.
  await page.unrouteAll();
  await signIn(page, first);
  await expect(followUps).toHaveText('2');
  await expect.poll(() => first.shelves['vocab']).toMatchObject({ terms: [`${MARK}词`, `${MARK}新词`] });
  // The term that waited during the second user's session must not have been saved to that user's
  // list.
  expect(second.shelves['vocab']).toMatchObject({ terms: ['乙词'] });
  await go(page, 'chat');
  await expect(page.locator('#kx-chat-input')).toHaveValue(`${MARK}要问`);
  await expect(page.locator('#kx-chat-msgs')).toContainText(`${MARK}没有回答`);
  await go(page, 'talk');
  await expect(page.locator('#od-home-text')).toHaveValue(`${MARK}要译`);
  await inSheet(page, 'report', () => expect(page.locator('.kx-rep-note')).toHaveValue(`${MARK}举报`));
  await go(page, 'summary', words);
  await settled();
  await inSheet(page, 'words', () => expect(page.locator('#kx-tx-edit')).toHaveValue(`${MARK}改过`));
  await inSheet(page, 'reflection', () => expect(page.locator('#kx-refl-input')).toHaveValue(`${MARK}反思`));
  await inRecordingFields(page, (field, text) => expect(field).toHaveValue(text));
  // One was deleted, one recorded, and one imported. The pauses between uploads grow with each failure, so they are skipped.
  await expect(async () => {
    // The enclosing block is repeated until it passes, so each attempt triggers the uploads anew.
    // Of the two furnished recordings one remains, and the two new ones make three.
    await page.evaluate(() => dispatchEvent(new Event('online')));
    await scanLater(page);
    expect(first.records.map(({ final }) => final.title)).toEqual([`${MARK}会议1`, expect.any(String), expect.any(String)]);
  }).toPass();
  expect(second.records).toHaveLength(2);
});

testTwoUsers('late replies to requests of the previous user change nothing for the next one', async ({ page, person, first, second }) => {
  const settled = watchRequests(page);
  await person.open();
  await page.waitForFunction(() => '__kxPending' in window);
  await forEachScreen(page, settled);
  await holdPage(page);

  const late: (() => Promise<void>)[] = [];
  const delay = (route: Route) => {
    // Signing out and requesting a code must not be held, or the handover itself would stall.
    if (/auth\/(logout|sms)/.test(route.request().url())) return route.fallback();
    // The request goes out at once, while the first user is still signed in; only the delivery of
    // its reply waits.
    const reply = route.fetch();
    // An error is handled when the reply arrives.
    reply.catch(() => undefined);
    late.push(async () => route.fulfill({ response: await reply }));
  };
  await page.route('**/api/v1/**', delay);
  // Waiting for the requests to settle would never end while replies are held, so a few frames per
  // screen have to do.
  await forEachScreen(page, () => frames(page, 3));
  // Before it saves a transcript, the page reads the current one.
  await openSheet(page, 'words');
  await page.locator('#kx-tx-edit').fill(`${MARK}改过`);
  await page.getByRole('button', { name: '保存' }).tap();
  // None of these calls is awaited, because their replies are withheld until the second user has
  // signed in.
  await page.evaluate(([id, text]) => {
    const { __kx_app: app } = window;
    void window.KestroAuth.updateProfile({ bio: text }).catch(() => undefined);
    void app.setActive(id);
    void app.sendChat(text);
    void app.loadList();
  }, [first.records[1]!.final.id, MARK] as const);
  await openSheet(page, 'messages');
  await expect(page.getByRole('dialog').last()).toContainText('加载中');
  await signOut(page);
  // Passing the handler removes only this route. Replies already held stay in `late`, while the
  // second user's requests are answered normally.
  await page.unroute('**/api/v1/**', delay);
  // Guards against an empty test: with hardly any held replies, the comparison below would prove
  // nothing.
  expect(late.length).toBeGreaterThan(10);

  const sent = watchSent(page, first);
  const ownSettled = watchRequests(page);
  await signIn(page, second);
  await expect(page.locator('.phone-rec-list')).toContainText('乙会议1');
  await expect(page.getByText('已退出登录')).toBeHidden();
  await ownSettled();
  const shown = () => page.evaluate(() => [document.body.innerText, localStorage.getItem('kestro_user')]);
  // Taken once the second user's own requests have settled, so a difference afterwards can only
  // come from the late replies.
  const before = await shown();
  // A request that the page has cancelled can no longer be answered. That error is ignored, so the
  // remaining replies still arrive.
  await Promise.all(late.map((arrive) => arrive().catch(() => undefined)));
  await settled();
  expect(await shown()).toEqual(before);
  expect(await traces(page, first)).toEqual([]);
  expect(sent).toEqual([]);
});

testTwoUsers('text in an open editor stays under its author\'s id when another tab signs out', async ({
  page, person, first, context,
}) => {
  await person.open();
  await page.waitForFunction(() => '__kxPending' in window);
  await go(page, 'summary', first.records[0]!.final.id);
  const kept = () => page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes('kx_unsaved_words')));
  // The sheet needs both the active recording and the method that opens it, so the test waits for
  // the two.
  await page.waitForFunction(() => window.__kx_app.activeRecord && '_editTranscript' in window.__kx_app);
  await openSheet(page, 'words');
  await page.locator('#kx-tx-edit').fill(`${MARK}改过`);
  await expect.poll(kept).toHaveLength(1);
  // Pages of one context share localStorage, so signing out there also concerns the editor that is
  // open here.
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await other.evaluate(() => window.KestroAuth.logout());
  await expect(page.locator('#kx-entry-gate')).toBeVisible();
  // The key contains the user's id, which is the form that `traces` exempts.
  expect(await kept()).toEqual([`of ${first.user.id}: kx_unsaved_words`]);
});

testTwoUsers('a question that is sent in one window disappears from the field of the other', async ({ page, person, context }) => {
  await person.open();
  await page.waitForFunction(() => '__kxPending' in window);
  await go(page, 'chat');
  await page.locator('#kx-chat-input').fill('谁来讲？');
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await other.waitForFunction(() => '__kxPending' in window);
  await go(other, 'chat');
  // The question was typed before this window opened, so it can only have come from what the two
  // windows share. Seeing it here first makes the empty field below a real change.
  await expect(other.locator('#kx-chat-input')).toHaveValue('谁来讲？');
  await page.locator('#kx-chat-send').tap();
  await expect(other.locator('#kx-chat-input')).toHaveValue('');
});
