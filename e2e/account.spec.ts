/*
 * Drives the app in a real browser through consent, sign-in, session renewal, sign-out and account
 * deletion, while a local service answers its requests. A test usually prepares `person` or the
 * page first, then acts through visible labels, and finally compares the screen, the browser's
 * storage and the service's log or records. Tests reach into the same service that the page talks
 * to: they expire tokens, end sessions and inject faults between two steps of the page. Order
 * matters throughout: init scripts, routes, faults and listeners have to be in place before the
 * step that they are meant to affect.
 */
import type { Page } from '@playwright/test';
import type { LocalService } from '../local/service';
import { silence } from '../local/service/silence';
import { renderLegalPage } from '../odalen/legal/render';
import { scanLater } from './upload-queue';
import { control, reach, record, rows, waiting } from './recorder';
import { serve } from './serve';
import { expect, test } from './site';
import { gate, settle } from './timing';

/**
 * Waits for the consent layer to appear, so it needs no extra wait after a navigation. Tests that
 * begin with `person.open()` don't call it.
 */
const agree = (page: Page) => page.locator('#od-consent').getByRole('button', { name: '同意并继续' }).tap();
const message = (page: Page) => page.locator('#kx-gate-err');

/**
 * Leaves the form unsent. Callers tap 继续 themselves, because some of them put a fault or a stale
 * request between filling in and sending.
 */
async function fillCode(page: Page, phone: string) {
  await page.getByLabel('我已阅读并同意').check();
  await page.getByLabel('请输入手机号').fill(phone);
  await page.getByLabel('短信验证码').fill('123456');
}

/**
 * Needs the forgotten-password form to be open already. It enters no phone number, since the form
 * takes over the one from the sign-in form. `fill` replaces earlier entries, so this also works
 * after a failed attempt.
 */
async function setPassword(page: Page) {
  const form = page.locator('#kx-zforgot');
  await form.getByLabel('请输入验证码').fill('123456');
  await form.getByLabel('请输入新密码').fill('a new one');
  await form.getByLabel('再次输入新密码').fill('a new one');
  await form.getByRole('button', { name: '重置密码' }).tap();
}

test('a visitor who isn’t signed in never sees the app, not even before the sign-in screen has arrived', async ({ page }) => {
  // Motion is allowed explicitly, so that a cover that fades in would be caught by the colour
  // check below.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  const scripts = gate();
  // Holds back all scripts and styles under `/assets/`, which leaves the page with its bare HTML
  // until `scripts.open()`.
  await page.route('**/assets/*', async (route) => {
    await scripts.opened;
    await route.continue();
  });
  // Waiting for the load event would hang here, because the held assets can't finish before the
  // gate opens.
  await page.goto('/odalen/app/', { waitUntil: 'commit' });
  // `toBeHidden` also passes for an element that doesn't exist. This line proves first that the
  // app's text is in the page and is really being hidden.
  await expect(page.getByText('AI 助手')).toBeAttached();
  await expect(page.getByText('AI 助手')).toBeHidden();
  // The backdrops of other overlays fade in.
  const firstBackdrop = page.evaluate(() => new Promise((resolve) => {
    // Looks once per frame, so the colour is read as soon as the cover is found rather than after
    // a transition has ended.
    const look = () => {
      const cover = document.querySelector('#kx-entry-gate');
      if (cover) resolve(getComputedStyle(cover).backgroundColor);
      else requestAnimationFrame(look);
    };
    look();
  }));
  // The search for the cover has to be running by now, but can't be awaited earlier: the cover
  // comes with the held scripts.
  scripts.open();
  // A computed colour without an alpha part is fully opaque. A background that was still fading in
  // would be reported as `rgba(...)`.
  expect(await firstBackdrop).toBe('rgb(247, 246, 242)');
});

test('before the user has agreed, the page sends nothing and stores no device id', async ({ page, site }) => {
  // Collects requests and sockets alike. The listeners are attached before the navigation, so the
  // earliest requests are included.
  const asked: string[] = [];
  page.on('request', (request) => asked.push(request.url()));
  page.on('websocket', (socket) => asked.push(socket.url()));
  // The clock has to be replaced before the page loads, or its timers would run in real time and
  // `runFor` couldn't advance them.
  await page.clock.install();
  await page.goto('/odalen/app/');
  await expect(page.locator('#od-consent')).toBeVisible();
  await page.locator('#od-consent').getByRole('button', { name: '《隐私政策》' }).tap();
  await expect(page.frameLocator('.od-legal iframe').getByText('存在你设备上的信息')).toBeVisible();
  await page.goBack();
  // By then, everything that starts late or runs every minute has run.
  await page.clock.runFor(70_000);
  // Pages often send their last data when they are left, so that moment is simulated too.
  await page.evaluate(() => window.dispatchEvent(new Event('pagehide')));
  await settle(page);
  // Only addresses under `/odalen/` on the site's own origin are allowed. A call to `/api/v1/...`
  // on the same origin would therefore fail the test as well.
  expect(asked.filter((url) => !url.startsWith(`${site.origin}/odalen/`))).toEqual([]);
  expect(await page.evaluate(() => [localStorage.getItem('kestro_dfp'), document.cookie])).toEqual([null, '']);
});

test('a user who doesn’t agree is told what that means where the shell can’t end the app, as on iPhones', async ({ page, person }) => {
  await person.putInShell();
  // Replaces a method of the simulated shell, so `putInShell` has to come first. The rejection
  // stands for a platform that can't close an app.
  await page.addInitScript(() => (window.Capacitor!.Plugins!.App!.exitApp = () => Promise.reject(new Error('not implemented'))));
  await page.goto('/odalen/app/?embed=android');
  await page.getByRole('button', { name: '暂不使用' }).tap();
  await expect(page.getByRole('heading', { name: '未同意协议' })).toBeVisible();
  await page.getByRole('button', { name: '重新选择' }).tap();
  await agree(page);
  await expect(page.locator('#od-consent')).toHaveCount(0);
});

test('console and telemetry contain neither the phone number nor a token', async ({ page, person, site }) => {
  const told: string[] = [];
  page.on('console', (line) => told.push(line.text()));
  // `postData()` is null for a request without a body. The empty string keeps the list to strings,
  // so that `includes` works below.
  page.on('request', (request) => request.url().includes('_telemetry') && told.push(request.postData() ?? ''));
  await page.addInitScript(() => localStorage.setItem('kx_onboarded', '1'));
  await page.goto('/odalen/app/');
  await agree(page);
  await fillCode(page, person.phone);
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await record(page, 2);
  await control(page, 'done').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  // Secrets get into logs mostly with failures.
  site.service.store.expireAccess(person.phone);
  await page.evaluate(() => {
    const token = localStorage.getItem('kestro_access')!;
    // Passes the token in two ways, inside an address and as a field of the details, because each
    // could reach the report separately.
    window.kxTelemetry('socket_failed', 'error', `wss://host/api/v1/kestrix/records/asr-stream?token=${token}`, { authorization: token });
  });
  // The report may be sent with a delay. Without this wait, the search below could pass because
  // nothing has been sent yet.
  await expect.poll(() => told.some((text) => text.includes('socket_failed'))).toBe(true);
  const secrets = await page.evaluate(() => ['kestro_access', 'kestro_refresh'].map((key) => localStorage.getItem(key)!));
  // `token=` also catches an address whose query was kept while the token itself was masked.
  // Comparing the filtered list with an empty one makes a failure show the offending text.
  for (const secret of [person.phone, 'token=', ...secrets]) expect(told.filter((text) => text.includes(secret))).toEqual([]);
});

test('the sign-in form explains each error, and a forgotten password can be replaced', async ({ page, person, site }) => {
  await page.goto('/odalen/app/');
  await agree(page);
  // Names match by substring unless `exact` is set, and 继续 is also part of 同意并继续 on the consent
  // button.
  const go = page.getByRole('button', { name: '继续', exact: true });
  await go.tap();
  await expect(message(page)).toHaveText('请先勾选同意《隐私政策》与《用户协议》');
  await page.getByLabel('我已阅读并同意').check();
  await expect(message(page)).toBeHidden();
  await expect(page.locator('.kx-agree-warn')).toHaveCount(0);
  // This number has eleven digits, so the refusal must come from its prefix and not from its
  // length.
  await page.getByLabel('请输入手机号').fill('12800000000');
  await page.getByRole('button', { name: '获取验证码' }).tap();
  await expect(message(page)).toHaveText('请输入正确的 11 位手机号');
  await page.getByLabel('请输入手机号').fill(person.phone);
  await page.getByRole('button', { name: '获取验证码' }).tap();
  // Accepts `60s` down to `50s`, which gives a slow run ten seconds before the check would miss
  // the countdown's start.
  await expect(page.locator('#kx-gate-send')).toHaveText(/^(60|5\d)s$/);

  // With a full storage, only a part of the session is stored: the reloaded page would ask for a sign-in again.
  const store = await page.evaluateHandle(() => Storage.prototype.setItem);
  // Fails for one key and passes the others on, so tokens may be stored while the user is not.
  // `call(this, ...)` keeps the wrapper working for both `localStorage` and `sessionStorage`.
  await page.evaluate((setItem) => (Storage.prototype.setItem = function (key, value) {
    if (key === 'kestro_user') throw new DOMException('', 'QuotaExceededError');
    setItem.call(this, key, value);
  }), store);
  await page.getByLabel('短信验证码').fill('123456');
  await go.tap();
  await expect(message(page)).toContainText('登录状态没能存到本机');
  // Has to be undone before the next attempt, which would otherwise stop at the storage again and
  // not show the service's refusal.
  await page.evaluate((setItem) => (Storage.prototype.setItem = setItem), store);

  // A refusal without a message gets a general one.
  site.service.faults.add({ path: 'auth/sms/verify', status: 400, body: '{"ok":false,"error":{"message":""}}', times: 1 });
  await go.tap();
  await expect(message(page)).toHaveText('验证码错误或已过期');
  await expect(page.getByLabel('短信验证码')).toHaveAttribute('aria-invalid', 'true');

  await page.getByRole('tab', { name: '密码登录' }).tap();
  await page.getByPlaceholder('密码', { exact: true }).fill('not-it');
  // Failures of the service and rate limits don't count as wrong passwords.
  for (const [status, body, text] of [
    [500, '{"ok":false,"error":{"message":"internal error"}}', '登录失败，检查网络'],
    [429, '<h1>Too Many Requests</h1>', '操作过于频繁，请稍后再试'],
    [429, '{"message":"请十分钟后再试"}', '请十分钟后再试'],
  ] as const) {
    site.service.faults.add({ path: 'auth/password/login', status, body, times: 1 });
    await go.tap();
    await expect(message(page)).toHaveText(text);
  }
  // The three failures above must not have counted: if they had, the advice to use a code would
  // already appear at the first of these attempts, not at the third.
  for (const text of ['手机号或密码错误', '手机号或密码错误', '密码连续输错 3 次，建议改用「验证码登录」']) {
    await go.tap();
    // The first two texts are equal, so the message left by one attempt would satisfy the check of
    // the next. Waiting for the button lets the running request finish first.
    await expect(go).toBeEnabled();
    await expect(message(page)).toHaveText(text);
  }

  await page.getByRole('button', { name: '忘记密码' }).tap();
  const form = page.locator('#kx-zforgot');
  await expect(form.getByLabel('请输入手机号')).toHaveValue(person.phone);
  // A second code may be refused because the first one is still valid.
  site.service.faults.add({ path: 'auth/sms/send', status: 429, body: '{"ok":false,"ttl_sec":240}', times: 1 });
  await form.getByRole('button', { name: '获取验证码' }).tap();
  // A 429 that carries `ttl_sec` is reported as a code that was sent, unlike the 429 replies to
  // the password sign-in above.
  await expect(form.getByRole('alert')).toHaveText('验证码已发送');
  await form.getByLabel('请输入验证码').fill('123456');
  await form.getByLabel('请输入新密码').fill('a new one');
  await form.getByLabel('再次输入新密码').fill('another');
  await form.getByRole('button', { name: '重置密码' }).tap();
  await expect(form.getByRole('alert')).toHaveText('两次输入的密码不一致');
  await setPassword(page);
  await expect(page.getByText('还没有录音')).toBeVisible();
  // The text 还没有录音 also exists beneath the sign-in screen, so the sign-in is proven only when that
  // screen is gone.
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
});

test('without access to the browser\'s storage, the sign-in form explains why nobody can sign in', async ({ page, person }) => {
  // Replaces the properties on `window` before the page's scripts run. Merely reading
  // `window.localStorage` then throws, not just calling its methods.
  await page.addInitScript(() => {
    for (const name of ['localStorage', 'sessionStorage', 'indexedDB'])
      Object.defineProperty(window, name, {
        get: () => {
          throw new DOMException('denied', 'SecurityError');
        },
      });
  });
  await page.goto('/odalen/app/');
  await agree(page);
  await fillCode(page, person.phone);
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect(message(page)).toContainText('登录状态没能存到本机');
});

test('the phone field removes the country code and ignores a twelfth digit', async ({ page }) => {
  await page.goto('/odalen/app/');
  await agree(page);
  const phone = page.getByLabel('请输入手机号');
  // Types key by key, so the field has to cope with the prefix while it is still incomplete, which
  // a single `fill` wouldn't show.
  await phone.pressSequentially('+8613800138000');
  await expect(phone).toHaveValue('13800138000');
  // Moves the caret before the last 0. If the 9 were inserted and the value then cut to eleven
  // digits, the result would be 13800138009, so the check tells ignoring from cutting.
  await phone.press('ArrowLeft');
  await phone.pressSequentially('9');
  await expect(phone).toHaveValue('13800138000');
});

test('the code field takes a code that is pasted with a space or typed in wide digits, and keeps the caret', async ({ page, context }) => {
  await page.goto('/odalen/app/');
  await agree(page);
  const code = page.getByLabel('短信验证码');
  // Playwright's own keyboard can't compose text, so the test speaks to Chromium through its
  // DevTools protocol.
  const keyboard = await context.newCDPSession(page);
  await code.focus();
  // Seven characters with the space first: a field that cut to six before removing the space would
  // keep only 12345.
  await keyboard.send('Input.insertText', { text: ' 123456' });
  await expect(code).toHaveValue('123456');
  // Leaves 23456 with the caret at the start. The x is dropped, the 7 makes 723456, and the 8
  // finds the field full. If removing the x moved the caret to the end, the 7 would give 234567.
  await code.press('Home');
  await code.press('Delete');
  await code.pressSequentially('x78');
  await expect(code).toHaveValue('723456');
  await code.clear();
  // The keyboard goes on composing what it has typed.
  for (const text of ['１', '１２']) await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  // The wide digits must stay as they are during composition, since changing the value then would
  // disturb the input method. They are converted once the text is committed below.
  await expect(code).toHaveValue('１２');
  await keyboard.send('Input.insertText', { text: '１２３４５６' });
  await expect(code).toHaveValue('123456');
});

test('one-key sign-in doesn\'t replace an open form; its session survives the loss of the web view\'s storage', async ({
  page,
  person,
  site,
}) => {
  await person.putInShell();
  await page.goto('/odalen/app/?embed=android');
  await expect(page.locator('#kx-gate-login')).toBeAttached();
  // The carrier replies late: the user may have switched to the form by then, to sign in with another number.
  const carrier = await page.evaluateHandle(() => {
    const shell = window.Capacitor!.Plugins!.OneKey!;
    const { login } = shell;
    // Lets the test decide when the carrier replies: `answer` resolves the promise that the
    // replaced `login` returns.
    let answer!: () => void;
    const reply = new Promise<{ token: string }>((resolve) => (answer = () => resolve({ token: '13800000000' })));
    shell.login = () => {
      // Puts the original back at the first call, so that the later `__kxRunOneKey` gets an
      // ordinary reply and not this delayed one.
      shell.login = login;
      return reply;
    };
    return { answer };
  });
  // Marks the current end of the log, so that the check below looks only at requests made from
  // here on.
  const before = site.service.log.length;
  await agree(page);
  await page.getByRole('button', { name: '验证码登录' }).tap();
  await carrier.evaluate(({ answer }) => answer());
  await page.getByLabel('我已阅读并同意').check();
  await page.getByLabel('请输入手机号').fill(person.phone);
  await page.getByRole('button', { name: '获取验证码' }).tap();
  await expect(message(page)).toHaveText('验证码已发送');
  expect(site.service.log.slice(before).map(({ path }) => path)).not.toContain('auth/onekey');
  // Now the user asks for one-key sign-in, so it may replace the form. The session that follows is
  // the one whose survival is tested next.
  await page.evaluate(() => window.__kxRunOneKey!());
  // The list beneath the sign-in screen has the same text, so that screen has to go first.
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  await expect(page.getByText('还没有录音')).toBeVisible();
  const user = await page.evaluate(() => localStorage.getItem('kestro_user'));
  // Simulates a web view that has lost its storage. After the reload, the session can only come
  // from what the shell has kept.
  await page.evaluate(() => localStorage.clear());
  await page.reload();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  expect(await page.evaluate(() => localStorage.getItem('kestro_user'))).toBe(user);

  // Web views write to the disk seconds later: an app that is closed at once finds the earlier entries at its next start.
  const closedAfter = async (work: () => Promise<unknown>) => {
    const { phone } = JSON.parse(user!) as { phone: string };
    // Spreading copies the entries into a plain object, which can be handed to the test and back.
    const written = await page.evaluate(() => ({ ...localStorage }));
    // With the access token expired, a request made by `work` forces a renewal, which leaves the
    // saved entries out of date.
    site.service.store.expireAccess(phone);
    await page.evaluate(work);
    // Waits for the simulated shell's writes: the reload would cut them short, unlike those of a real one.
    await page.evaluate(() => window.Capacitor!.Plugins!.KestroNative!.getBackupBundle!());
    // Expires the token that `work` may just have received. The next start then has to contact the
    // service, and its log shows which way it took.
    site.service.store.expireAccess(phone);
    // Restores the old entries over the new ones, also those that a sign-out has removed, as if
    // they had never been written to disk.
    await page.evaluate((all) => Object.assign(localStorage, all), written);
    const asked = site.service.log.length;
    await page.reload();
    const answers = () =>
      site.service.log
        .slice(asked)
        .filter(({ path }) => path.startsWith('auth/'))
        .map(({ path, status }) => `${path} ${status}`);
    await expect.poll(answers).not.toEqual([]);
    return answers();
  };
  // One successful renewal and nothing else: no refused attempt with the outdated token before it,
  // and no new sign-in.
  expect(await closedAfter(() => fetch('/api/v1/kestrix/records'))).toEqual(['auth/refresh 200']);
  await expect(page.getByText('还没有录音')).toBeVisible();
  // After a sign-out, the old entries on the disk must not revive the session. A renewal in this
  // list would mean that they did.
  expect(await closedAfter(() => window.KestroAuth.logout())).toEqual(['auth/onekey 200']);
});

test('one-key sign-in waits until the user has agreed to a changed agreement', async ({ page, person, site }) => {
  await person.putInShell();
  // The stored entries are spread last, so they win over these two defaults. An agreement that the
  // user gives later is thus not reset when the script runs again.
  await page.addInitScript(() => void Object.assign(localStorage, { kestro_consent: '1', od_consent_v: '1.1', ...localStorage }));
  const before = site.service.log.length;
  const signIns = () => site.service.log.slice(before).filter(({ path }) => path === 'auth/onekey').length;
  await page.goto('/odalen/app/?embed=android');
  await expect(page.getByRole('dialog', { name: '协议更新提示' })).toBeVisible();
  await expect(page.locator('#kx-gate-login')).toBeAttached();
  // A sign-in that starts too early needs time to reach the log, or the zero below would prove
  // nothing.
  await settle(page);
  expect(signIns()).toBe(0);
  await agree(page);
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  expect(signIns()).toBe(1);
});

test('one-key sign-in doesn\'t replace a number that was typed before the question for consent came', async ({ page, person, site }) => {
  await person.putInShell();
  const line = gate();
  // Delays only the script that asks for consent, so the form can be used before the question
  // appears.
  await page.route('**/assets/consent-gate-*.js', async (route) => {
    await line.opened;
    await route.continue();
  });
  const before = site.service.log.length;
  await page.goto('/odalen/app/?embed=android');
  const phone = page.getByLabel('请输入手机号');
  await phone.fill(person.phone);
  line.open();
  await agree(page);
  // The typed number is still there right after the tap in any case. The pause gives an unwanted
  // one-key sign-in the chance to replace it.
  await settle(page);
  await expect(phone).toHaveValue(person.phone);
  expect(site.service.log.slice(before).map(({ path }) => path)).not.toContain('auth/onekey');
});

test('while one-key sign-in waits for the service, no other number can be typed; after a failure it can', async ({ page, person, site }) => {
  await person.putInShell();
  const line = gate();
  // The fault is added before the page opens. It holds the request until the gate opens and then
  // answers 502, while `hit` tells the test that the request has arrived.
  const asked = site.service.faults.add({ path: 'auth/onekey', until: line.opened, status: 502 }).hit;
  await page.goto('/odalen/app/?embed=android');
  await agree(page);
  // From here until `line.open()` the request is known to be pending, so the checks in between see
  // the waiting state.
  await asked;
  await expect(page.getByText('正在登录…')).toBeVisible();
  await expect(page.getByRole('button', { name: '验证码登录' })).toHaveCount(0);
  line.open();
  await expect(page.getByLabel('请输入手机号')).toBeVisible();
});

test('a recording goes on and is uploaded after the service has ended the session', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.store.endSessions(site.service.store.account(person.phone).user.id);
  // The page learns about the ended session only through a refused request, so the test makes one.
  await page.evaluate(() => fetch('/api/v1/kestrix/records'));
  expect(await page.evaluate(() => localStorage.getItem('kestro_access'))).toBeNull();
  // The recording goes on; the sign-in screen waits until its sound is safe.
  await reach(page, 5);
  await control(page, 'done').tap();
  await fillCode(page, person.phone);
  // Soon after the sign-in, the page uploads the recording by itself: the upload waits until the stored one has been checked.
  const line = gate();
  // Has to be in place before the sign-in, which sets off the upload. Otherwise the stored
  // recording could be gone before `waiting` reads it.
  site.service.faults.add({ path: 'records', method: 'POST', until: line.opened });
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  await page.waitForFunction(() => '__kxOfflineSummary' in window);
  const kept = await waiting(page);
  expect(kept).toHaveLength(1);
  // The session ended at about two seconds. A length of five or more shows that sound recorded
  // after that was kept.
  expect(kept[0]!.durationSec).toBeGreaterThanOrEqual(5);
  line.open();
  // The page's own upload and this retry may overlap, and still one record is expected, not two.
  await page.evaluate((id) => window.__kxRetryOffline(id), kept[0]!.id);
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

/**
 * These texts also steer the test below: it looks for `ended`, `tab` and `password` in them. A new
 * wording has to keep those words, or the test takes another branch.
 */
const WAYS_BACK = [
  'signing out and in again',
  'signing out, and in again with a new password',
  'signing in again after the service has ended the session',
  'signing in again after another tab has signed out',
];
for (const way of WAYS_BACK) test(`a recording that exists only in the page's memory survives ${way}`, async ({ page, person, site, context }) => {
  await person.open();
  await record(page, 2);
  await page.evaluate(() => {
    // Replaced on the prototype, so writes to any store of the page fail from now on. The
    // recording is then left in memory, and a reload at any later point would lose it.
    IDBObjectStore.prototype.put = IDBObjectStore.prototype.add = () => {
      throw new DOMException('disk full', 'QuotaExceededError');
    };
  });
  site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
  await control(page, 'done').tap();
  await expect(page.getByText('录音还没有上传')).toBeVisible();
  await page.getByRole('button', { name: '关闭', exact: true }).tap();
  if (way.includes('ended')) {
    site.service.store.endSessions(site.service.store.account(person.phone).user.id);
    await page.evaluate(() => fetch('/api/v1/kestrix/records'));
  } else if (way.includes('tab')) {
    // Tabs of one context share their storage, so a sign-out in the second tab also ends the
    // session of the first.
    const other = await context.newPage();
    await other.goto('/odalen/app/');
    await other.evaluate(() => window.KestroAuth.logout());
    await other.close();
  } else {
    await page.evaluate(() => window.kxOpenEditProfile());
    await page.getByRole('button', { name: '退出登录' }).tap();
  }
  if (!way.includes('password')) {
    await fillCode(page, person.phone);
    await page.getByRole('button', { name: '继续', exact: true }).tap();
  } else {
    await page.getByRole('tab', { name: '密码登录' }).tap();
    await page.getByLabel('请输入手机号').fill(person.phone);
    const forgotten = page.getByRole('button', { name: '忘记密码' });
    // Setting a new password signs the user in, so it needs the consent too.
    await forgotten.tap();
    await expect(message(page)).toHaveText('请先勾选同意《隐私政策》与《用户协议》');
    await page.getByLabel('我已阅读并同意').check();
    await forgotten.tap();
    await setPassword(page);
  }
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  // The profile sheet was open at the sign-out in two of the four ways. It must not reappear over
  // the app after the sign-in.
  await expect(page.getByRole('button', { name: '退出登录' })).toHaveCount(0);
  await expect(page.locator('.kx-rl-task')).toContainText('本机录音');
  // Until here the service has refused the upload with 502. With the fault gone, the scan can
  // deliver the recording, which proves that its sound was kept and not just its row in the list.
  site.service.faults.clear();
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a recording found on a full disk after the session has ended doesn\'t hide the app after the next sign-in', async ({ page, person }) => {
  await person.open();
  await record(page, 2);
  // Leaves the app for a plain file of the same origin. The storage can be changed there without
  // any script of the app reacting to it.
  await page.goto('/odalen/manifest.json');
  await page.evaluate(() => {
    // The owner is read from `kestro_user`, so this has to happen before the next line removes
    // that entry.
    localStorage.setItem('kx_cache_owner', (JSON.parse(localStorage.getItem('kestro_user')!) as { id: string }).id);
    for (const key of ['kestro_access', 'kestro_refresh', 'kestro_user']) localStorage.removeItem(key);
  });
  await page.addInitScript(() => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (...item) {
      // Only the store `uploads` is full. Other writes go through, so the app can start and find
      // the recording.
      if (this.name === 'uploads') throw new DOMException('disk full', 'QuotaExceededError');
      return put.apply(this, item);
    };
  });
  await page.goto('/odalen/app/');
  await expect(page.locator('.phone-rec-list')).toContainText('等待上传');
  await fillCode(page, person.phone);
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  await expect(page.locator('.phone-rec-list')).toBeVisible();
});

test('after a session that ended during a recording, the sign-in form says that the recording is safe', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  site.service.store.endSessions(site.service.store.account(person.phone).user.id);
  await page.evaluate(() => fetch('/api/v1/kestrix/records'));
  await control(page, 'done').tap();
  await expect(page.getByText('录音已保存至本机 · 登录后自动上传')).toBeVisible();
  await fillCode(page, person.phone);
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a session that has expired only by the device\'s clock is renewed; after its real end, the sign-in form isn\'t reloaded', async ({
  page,
  person,
  site,
}) => {
  // Moves both expiry times far into the past and opens the app anew. `meanwhile` runs between the
  // two navigations, when no page of the app is open that could react to it.
  const comeBackLate = async (meanwhile?: () => void) => {
    await page.evaluate(() => ['kestro_access_exp', 'kestro_refresh_exp'].forEach((key) => localStorage.setItem(key, '1')));
    await page.goto('/odalen/manifest.json');
    meanwhile?.();
    await page.goto('/odalen/app/');
  };
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  // The service still accepts the session here, so the app must ask it and not trust the device's
  // clock.
  await comeBackLate();
  await expect(page.getByText('还没有录音')).toBeVisible();
  // An open page would reload itself when its session ends.
  await comeBackLate(() => site.service.store.endSessions(site.service.store.account(person.phone).user.id));
  await fillCode(page, person.phone);
  // A refused request of the old session must not reload the page, which would empty the form.
  await page.evaluate(() => fetch('/api/v1/kestrix/records'));
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
});

test('two open tabs renew an expired session together', async ({ page, person, site, context }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await expect(other.getByText('还没有录音')).toBeVisible();
  site.service.store.expireAccess(person.phone);
  const read = (tab: Page) => tab.evaluate(async () => (await fetch('/api/v1/kestrix/records')).status);
  const asked = site.service.log.length;
  // Both requests start at once with the same expired token, so each tab has a reason to renew it.
  expect(await Promise.all([read(page), read(other)])).toEqual([200, 200]);
  // A single renewal serves both tabs: the second must take over the tokens that the first has
  // received.
  expect(site.service.log.slice(asked).filter(({ path }) => path === 'auth/refresh')).toHaveLength(1);
});

test('a lost reply to a renewal ends no session, even if the old token seems valid because the phone\'s clock is behind', async ({
  page, person, site,
}) => {
  // Installed before the app opens, so that `runFor` can later trigger the retries that the page
  // has scheduled.
  await page.clock.install();
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  const access = () => page.evaluate(() => localStorage.getItem('kestro_access'));
  const read = () => page.evaluate(async () => (await fetch('/api/v1/kestrix/records')).status);
  const old = await access();
  site.service.store.expireAccess(person.phone);
  // Not only once: other requests of the page, or the browser itself, may try again at once.
  site.service.faults.add({ path: 'auth/refresh', drop: 'reply' });
  // The status is not checked, because this request may fail while the replies are being dropped.
  await read();
  site.service.faults.clear();
  await page.clock.runFor(10_000);
  await expect.poll(access).not.toBe(old);
  // A changed token alone could still belong to a broken session. Expiring it once more shows that
  // the session can be renewed again.
  site.service.store.expireAccess(person.phone);
  expect(await read()).toBe(200);
});

test('another phone number can be bound', async ({ page, person, site }) => {
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go="me"]').tap();
  await page.locator('[data-odme="edit"]').tap();
  await page.locator('[data-r="phone"]').tap();
  const form = page.locator('#kx-zrebind');
  const bind = async (phone: string) => {
    await form.getByLabel('请输入新手机号').fill(phone);
    await form.getByLabel('请输入验证码').fill('123456');
    await form.getByRole('button', { name: '更换号码' }).tap();
  };
  await bind(person.phone);
  await expect(form.getByRole('alert')).toHaveText('新号码与当前号码相同');
  // The reply has a code but no message, so the form has to supply its own text.
  site.service.faults.add({ path: 'auth/phone/rebind', status: 400, body: '{"ok":false,"error":{"code":"REFUSED"}}', times: 1 });
  await bind('19912345678');
  await expect(form.getByRole('alert')).toHaveText('换绑失败');
  // Only the reply is lost: the page reads the profile to learn that the new number is bound.
  site.service.faults.add({ path: 'auth/phone/rebind', drop: 'reply' });
  // Pasted from a message or from the contacts.
  await bind('+86 199-1234 5678');
  await expect(form).toHaveCount(0);
  expect(await page.evaluate(() => window.KestroAuth.getUser()?.phone)).toBe('19912345678');
  // Codes are sent to the new number now.
  await page.locator('[data-r="pw"]').tap();
  const bound = page.locator('#kx-zfp-phone');
  await expect(bound).toHaveValue('19912345678');
  // The password of another number would belong to another account.
  await bound.fill('19912345679');
  await page.getByRole('dialog', { name: '修改密码' }).getByRole('button', { name: '获取验证码' }).tap();
  await expect(page.getByRole('alert')).toContainText('请先换绑手机');
});

test('a sign-in screen that couldn’t be fetched offers a retry, and no second message', async ({ page }) => {
  await page.route(/entry-gate.*js/, (route) => route.abort());
  await page.goto('/odalen/app/');
  await agree(page);
  await page.unrouteAll();
  // The consent layer is gone, so the one dialog left is the offer to retry. A second one would
  // mean that the failure was reported twice.
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(page.getByLabel('请输入手机号')).toBeVisible();
});

test('an old shared link explains that sharing has ended, and lets the user sign in', async ({ page, person }) => {
  await page.goto('/odalen/app/?share=abc');
  await agree(page);
  await expect(message(page)).toContainText('该分享链接已停止服务');
  // The shortcut must not open the search behind the sign-in screen. The last line of the test
  // checks that no search field has appeared, even after the sign-in.
  await page.keyboard.press('Control+k');
  await page.getByRole('button', { name: '获取验证码' }).tap();
  await expect(message(page)).toBeVisible();
  await fillCode(page, person.phone);
  await page.getByRole('button', { name: '继续', exact: true }).tap();
  // The notice comes again after the sign-in, and its button has to be within reach on the screen,
  // not merely present.
  await expect(page.getByRole('dialog', { name: '该分享链接已停止服务' }).getByRole('button')).toBeInViewport();
  await expect(page.getByRole('searchbox')).toHaveCount(0);
});

test('a legal page can be loaded again after a failure; a link in it adds no second title bar and no step back', async ({ page, person }) => {
  await person.open();
  // Leaves the recording view, so that the step back at the end of the test has somewhere to lead.
  await page.getByRole('button', { name: '翻译' }).tap();
  await page.route('**/legal/**', (route) => route.abort());
  // The function is set by a script that may load late, so calling it right away could fail.
  await page.waitForFunction(() => '__odOpenLegal' in window);
  await page.evaluate(() => window.__odOpenLegal('privacy'));
  const again = page.getByRole('button', { name: '页面没能打开' });
  await again.waitFor();
  await page.unroute('**/legal/**');
  await again.tap();
  // Takes the last frame, in case an earlier one is still present after the retry.
  const reader = page.frameLocator('.od-legal iframe >> nth=-1');
  await reader.getByRole('link', { name: /权限申请/ }).first().tap();
  await expect(page.getByRole('heading', { name: '权限申请与使用说明' })).toBeVisible();
  await expect(reader.getByRole('button', { name: '返回' })).toBeHidden();
  await page.getByRole('button', { name: '返回' }).tap();
  // One step back has to reach the recording view. If the link inside the legal page had added a
  // history entry, this step would be spent on that entry and the translation view would stay.
  await page.goBack();
  await expect(page.locator('[data-proto-state="rec"]')).toBeVisible();
  // The licenses of the bundled packages require their notices in each copy.
  await page.evaluate(() => window.__odOpenLegal('licenses'));
  for (const name of ['idb', 'lit-html']) await expect(reader.getByRole('heading', { name })).toBeVisible();
  await expect(reader.getByText('Copyright (c) 2017 Google LLC')).toBeVisible();
});

test('each provider that receives data is listed with its policy, in a new window, or with a marked gap', async ({ page }) => {
  // Sets one value and leaves the others out, which produces both outcomes. The address contains
  // `&`, so it also shows that escaping in the HTML doesn't change the link.
  await page.setContent(renderLegalPage('collect-list', { OPERATOR_MODEL_PROVIDER_POLICY: 'https://example.org/p?a=1&b=2' }));
  const gap = /：由运营者填写】$/;
  await expect(page.getByText('提供方地址：').locator('..')).toHaveText([gap, gap, gap, gap, /不适用/]);
  await expect(page.getByText('提供方隐私政策：').locator('..')).toHaveText([gap, /example/, gap, /隐私政策$/, /不适用/]);
  await expect(page.getByRole('link', { name: 'https://example.org/p?a=1&b=2' })).toHaveAttribute('target', '_blank');
});

test('a session is renewed even if the module that restores it from the shell never loads', async ({ page, person }) => {
  person.has({ title: '周会' });
  // The handler neither continues nor aborts the request, so it stays pending. An abort would be
  // reported to the page as an error, which is a different case.
  await page.route(/native-restore/, () => undefined);
  await person.putInShell();
  await person.signInOn(page);
  // Init scripts also run in frames. The condition keeps a frame that loads later from overwriting
  // the expiry time of a renewed session.
  await page.addInitScript(() => top === self && localStorage.setItem('kestro_access_exp', '1'));
  await page.goto('/odalen/app/?embed=android');
  await expect(page.getByText('周会')).toBeVisible();
});

test('a page from another origin than the service keeps its session', async ({ page, person, site }) => {
  person.has({ title: '周一例会' });
  // A second server on its own origin, backed by the same service, so `person` and the records are
  // the same through both.
  const service = await serve(site.service);
  // Some shells set the address with a final slash.
  await page.addInitScript((origin) => (window.__KESTRO_API_BASE__ = `${origin}/`), service.origin);
  await person.open();
  await expect(page.getByText('周一例会')).toBeVisible();
  await page.evaluate(() => localStorage.setItem('kestro_access_exp', '1'));
  // The wait starts before the request that causes the reply. The address has a single slash after
  // the origin, so a base address joined carelessly would not match.
  const renewed = page.waitForResponse(`${service.origin}/api/v1/kestrix/auth/refresh`);
  await page.evaluate(() => window.__kx_app.loadList());
  expect((await renewed).ok()).toBe(true);
  // The stored time was set to 1 above, and a missing entry counts as 0, so only a newly stored
  // expiry time passes.
  await expect.poll(() => page.evaluate(() => Number(localStorage.getItem('kestro_access_exp')))).toBeGreaterThan(1);
  service.close();
});

test('a page from another origin than the service asks once for permission to use an address, and waits for no read that hangs', async ({
  page, person, site,
}) => {
  const asked: { [path: string]: string[] } = {};
  const handle: LocalService['handle'] = (request, response) => {
    // Lists the methods for each path in the order of arrival, including the `OPTIONS` requests by
    // which a browser asks for permission.
    (asked[request.url!.replace('/api/v1/kestrix/', '')] ??= []).push(request.method!);
    // Lets the browser reuse a permission for 600 seconds. Without a lasting permission, it would
    // ask again before later requests.
    response.setHeader('Access-Control-Max-Age', '600');
    return site.service.handle(request, response);
  };
  // The new object inherits everything else from the service and overrides `handle` alone, so
  // `site.service` itself stays unchanged.
  const service = await serve(Object.create(site.service, { handle: { value: handle } }) as LocalService);
  await page.addInitScript((origin) => (window.__KESTRO_API_BASE__ = origin), service.origin);
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  for (const text of ['你好', '再见']) {
    await page.locator('#od-tt-in').fill(text);
    await expect(page.locator('#od-tt-dst')).toHaveText(`[en] ${text}`);
    await page.evaluate(() => window.__kx_app.loadList());
  }
  // Two translations need two `POST` requests but one permission. The list below is read three
  // times, once at the start and once in each round of the loop, also after a single permission.
  expect(asked['translate/text']).toEqual(['OPTIONS', 'POST', 'POST']);
  expect(asked.records).toEqual(['OPTIONS', 'GET', 'GET', 'GET']);
  // Delays one read of the profile by a minute, longer than saving the new name may take.
  const hangs = site.service.faults.add({ method: 'GET', path: 'auth/me', delayMs: 60_000, times: 1 }).hit;
  await page.evaluate(() => window.__kxNavigateTo('me'));
  await page.locator('.od-me-x [data-odme="edit"]').tap();
  await hangs;
  await page.getByLabel('昵称').fill('林知远');
  await page.getByRole('button', { name: '保存' }).tap();
  await expect(page.locator('.me-profile strong')).toHaveText('林知远');
  // The hanging read is among these two. The change is sent without waiting for it, and no further
  // read follows the `PATCH`.
  expect(asked['auth/me']!.filter((method) => method !== 'OPTIONS')).toEqual(['GET', 'GET', 'PATCH']);
  service.close();
});

for (const where of ['the page', 'the shell']) {
  test(`deleting the account also deletes the recordings and imports that ${where} stores on the device`, async ({ page, person, site }) => {
    await (where === 'the shell' ? person.openInShell() : person.open());
    // The upload keeps failing, so the recording stays on the device and there is something to
    // delete.
    site.service.faults.add({ path: 'records', method: 'POST', status: 502 });
    await record(page, 2);
    await control(page, 'done').tap();
    // The end of the recording changes the view, which would close the sheet of the import.
    await expect(rows(page)).toBeVisible();
    // Starts waiting before the picker opens, because an event that has already fired would be
    // missed.
    const chooser = page.waitForEvent('filechooser');
    await page.evaluate(() => window.__kxImport.pick('home'));
    await (await chooser).setFiles({ name: '会议.wav', mimeType: 'audio/wav', buffer: silence(3) });
    await page.getByRole('button', { name: '导入 1 个文件' }).tap();
    await expect(rows(page)).toHaveCount(2);
    // Adds up what the shell lists and what the three databases hold. In a page without the shell,
    // the first two parts count as zero.
    const left = () => page.evaluate(async () => {
      const recorded = (await window.KestroNative?.listRecoverable?.())?.items ?? [];
      const imported = (await window.KestroNative?.listImportTasks?.())?.items ?? [];
      const stores = { kx_offline_queue_v1: 'uploads', kx_running_recordings: 'slices', kx_import_files: 'files' };
      const counts = Object.entries(stores).map(([name, store]) => new Promise<number>((resolve) => {
        // Opening a database that doesn't exist creates an empty one, so a deleted database shows
        // up here as one without the store.
        const opening = indexedDB.open(name);
        opening.onsuccess = () => {
          const db = opening.result;
          // A transaction on a missing store would throw, so the name is checked first and a
          // missing store counts as 0.
          const counting = db.objectStoreNames.contains(store) && db.transaction(store).objectStore(store).count();
          if (!counting) return resolve(0);
          counting.onsuccess = () => {
            // An open connection would block the app from deleting the database afterwards.
            db.close();
            resolve(counting.result);
          };
        };
      }));
      return recorded.length + imported.length + (await Promise.all(counts)).reduce((sum, count) => sum + count);
    });
    // Shows that both the recording and the import have been stored, since a zero at the end would
    // otherwise prove nothing. It is a lower bound because one recording may consist of several
    // slices.
    await expect.poll(left).toBeGreaterThanOrEqual(2);
    await page.evaluate(() => window.kxOpenEditProfile());
    await page.getByRole('button', { name: '注销账号' }).tap();
    // The app reloads itself after the deletion, so the wait has to begin before the confirming
    // tap.
    const restarted = page.waitForEvent('load');
    await page.locator('.kx-cfm-ok').tap();
    await restarted;
    // Waits until the restarted app has run far enough to set this, so that anything it might
    // still bring back at its start is counted too.
    await page.waitForFunction(() => '__kxPending' in window);
    await expect.poll(left).toBe(0);
  });
}
