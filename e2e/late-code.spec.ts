/*
 * Holds back the page's code files in the browser and checks what happens when they come after the
 * user has moved on. The `late` fixture does this: it runs the user's actions, waits until the
 * page has asked for code, and returns a function that lets the code through. Between the two, a
 * test does what an impatient user would do, and afterwards it checks that no outdated screen or
 * sheet appears. Other tests do nothing in between and check that the awaited thing still opens.
 * Many tests call `ready` first, so that only code asked for by the tap is late.
 */
import type { Locator, Page, Request } from '@playwright/test';
import type { LocalService } from '../local/service';
import { silence } from '../local/service/silence';
import { workOf } from '../local/service/agent';
import { notify } from '../local/service/notifications';
import { refusal } from './refusal';
import { expect, test as base, type Person } from './site';
import { frames, gate, settle } from './timing';

// On a first visit over a slow line, the code of a screen or a sheet comes seconds after the tap, and people go on meanwhile.

/**
 * Carries out what the user does. The code that the page asks for by then comes only when the returned function is called, which
 * waits until the page has used it. `which`: holds back only these files.
 */
type Late = (act: () => Promise<unknown>, which?: RegExp) => Promise<() => Promise<void>>;

const test = base.extend<{ late: Late }>({
  late: async ({ page }, use) => {
    // One entry for each call of `late`. `asked` opens when a matching file is requested, `come`
    // when the test lets the files through.
    const lines: { which: RegExp; isHolding: boolean; asked: ReturnType<typeof gate>; come: ReturnType<typeof gate> }[] = [];
    // Files that were let through but haven't finished or failed yet. Files still held back aren't
    // in here.
    const coming = new Set<Request>();
    const arrived = (request: Request) => void coming.delete(request);
    page.on('requestfinished', arrived);
    page.on('requestfailed', arrived);
    // The main file, whose name begins with app-, is not intercepted; without it the page couldn't
    // react to a tap at all.
    await page.route(/\/assets\/(?!app-).*\.js/, async (route) => {
      const request = route.request();
      // Entries that no longer hold are passed over, so code requested after `late` has returned
      // comes without delay.
      const line = lines.find(({ which, isHolding }) => isHolding && which.test(request.url()));
      line?.asked.open();
      await line?.come.opened;
      // Counted only after the hold. If held files were counted too, releasing one call of `late`
      // would wait forever for the files of another that is still holding.
      coming.add(request);
      await route.continue();
    });
    await use(async (act, which = /./) => {
      const line = { which, isHolding: true, asked: gate(), come: gate() };
      lines.push(line);
      await act();
      // If the action leads to no request for a matching file, this doesn't resolve and the test
      // runs into its timeout. A wrong pattern thus can't pass unnoticed.
      await line.asked.opened;
      await settle(page);
      // Ends the holding for new requests. Those already caught remain stuck at `come` until the
      // returned function is called.
      line.isHolding = false;
      return async () => {
        line.come.open();
        // Code that has come may ask for more code. So three checks in a row, two frames apart,
        // must find nothing under way; a file seen at the third check sets the count back to 0.
        for (let quiet = 0; quiet < 3; quiet = coming.size ? 0 : quiet + 1) await frames(page, 2);
        await settle(page);
      };
    });
    // The next test uses the same browser.
    for (const { come } of lines) come.open();
  },
});

/** Waits until the features that the first screen doesn't need have started. */
const ready = (page: Page) => page.waitForFunction(() => '__kxMountOverlay' in window);

const screen = (page: Page) => page.locator('.phone-view.active');
const row = (page: Page, title: string) => page.locator('.kx-rl-row', { hasText: title });
const dialog = (page: Page, name: string) => page.getByRole('dialog', { name });
/**
 * Exact names keep a short one such as 我的 from matching longer labels. A regular expression isn't
 * affected by `exact`.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });

test.describe('the screen of a recording', () => {
  /** Opens the list with a recording in progress, 晨会, and a finished one, 周会. */
  async function openList(page: Page, person: Person, service: LocalService): Promise<{ finish(): void }> {
    person.has({ id: 'made', title: '晨会', summary: '晨会的纪要' }, { id: 'old', title: '周会', summary: '周会的纪要' });
    service.stepMs = 1e9;
    const made = service.store.account(person.phone).records[0]!;
    // A start time puts the record in progress, and the huge stepMs keeps it there until finish()
    // takes the time away again.
    made.since = Date.now();
    await person.open();
    await ready(page);
    // The page must know of the unfinished recording as well. finish() changes the service alone,
    // so the tests then call kick() to make the page look.
    await page.evaluate(() => window.__kxPending.enqueue({ id: 'made', title: '晨会', duration_sec: 60, metadata: { asr_pending: true } }));
    return { finish: () => (made.since = undefined) };
  }

  test('shows the recording that was tapped last, not the progress of the one before', async ({ page, person, site, late }) => {
    await openList(page, person, site.service);
    // openList has waited until the page's features were loaded. The reload makes the page ask for
    // its code again, so that there is something to hold back.
    const come = await late(async () => {
      await page.reload();
      await row(page, '晨会').tap();
      await page.goBack();
      await row(page, '周会').tap();
    });
    await come();
    await expect(screen(page).getByRole('heading', { name: '周会' })).toBeVisible();
    await expect(screen(page)).toContainText('周会的纪要');
  });

  test('shows the minutes that were finished while its code was coming', async ({ page, person, site, late }) => {
    const { finish } = await openList(page, person, site.service);
    const come = await late(async () => {
      await page.reload();
      await row(page, '晨会').tap();
      finish();
      await page.evaluate(() => window.__kxPending.kick());
      // The page has already dropped the recording from its pending ones when the code comes. The
      // screen therefore can't count on a later change to replace the progress by the minutes.
      await expect.poll(() => page.evaluate(() => window.__kxPending.rows().length)).toBe(0);
    });
    await come();
    await expect(screen(page)).toContainText('晨会的纪要');
  });

  test('shows the progress of minutes that are still being made, and then the minutes', async ({ page, person, site, late }) => {
    const { finish } = await openList(page, person, site.service);
    const come = await late(async () => {
      await page.reload();
      await row(page, '晨会').tap();
    });
    await come();
    await expect(screen(page)).toContainText('预计还需约');
    finish();
    await page.evaluate(() => window.__kxPending.kick());
    await expect(screen(page)).toContainText('晨会的纪要');
  });
});

const search = (page: Page) => page.getByRole('searchbox', { name: '搜索' });

test.describe('sheets', () => {
  test('the search doesn’t open over the messages that were opened since', async ({ page, person, late }) => {
    await person.open();
    await ready(page);
    const come = await late(() => button(page, '全局搜索').tap());
    await button(page, /消息中心/).tap();
    await expect(dialog(page, '消息中心')).toBeVisible();
    await come();
    // That something is absent proves little while code is still on its way. It does here because
    // come() returns only after the code has arrived and the page has settled.
    await expect(search(page)).toHaveCount(0);
    await expect(dialog(page, '消息中心')).toBeVisible();
  });

  test('of the messages and the search, only the one that was tapped last opens', async ({ page, person, late }) => {
    await person.open();
    await ready(page);
    // Two holds side by side: the messages are let through first, while the code for the search is
    // still kept back.
    const messagesCome = await late(() => button(page, /消息中心/).tap());
    const searchComes = await late(() => button(page, '全局搜索').tap());
    await messagesCome();
    // The messages were tapped first and have been overtaken by the search, so their code must
    // arrive without opening anything.
    await expect(page.getByRole('dialog')).toHaveCount(0);
    await searchComes();
    await expect(search(page)).toBeFocused();
  });

  test('the privacy policy doesn’t open over the sign-in form, once the user has agreed and gone on', async ({ page, late }) => {
    await page.goto('/odalen/app/');
    const consent = page.locator('#od-consent');
    // Attached rather than visible, since the question for consent is still open in front of the
    // form.
    await expect(page.getByLabel('请输入手机号')).toBeAttached();
    const come = await late(() => consent.getByRole('button', { name: '《隐私政策》' }).tap());
    await consent.getByRole('button', { name: '同意并继续' }).tap();
    await page.getByLabel('请输入手机号').fill('138');
    await come();
    await expect(dialog(page, '隐私政策')).toHaveCount(0);
    await expect(page.getByLabel('请输入手机号')).toBeFocused();
  });

  test('a form of the profile doesn’t open over the page to which the user has gone back', async ({ page, person, late }) => {
    await person.open();
    await ready(page);
    await button(page, '我的').tap();
    await button(page, /账号与安全/).tap();
    const come = await late(() => button(page, /^手机/).tap());
    await page.getByRole('dialog').getByRole('button', { name: '返回' }).tap();
    // Makes sure that the user is really back on the page before the code comes; otherwise the
    // last check could be about the sheet that was closing.
    await expect(page.getByRole('dialog')).toHaveCount(0);
    await come();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  });

  // The counterpart to the tests above: a page that simply dropped each late sheet would pass
  // those, but fail here.
  test('open late, if the user has waited for them', async ({ page, person, late }) => {
    await person.open();
    await ready(page);
    const searchComes = await late(() => button(page, '全局搜索').tap());
    await searchComes();
    await expect(search(page)).toBeFocused();
    await page.keyboard.press('Escape');
    // From another sheet too.
    await button(page, '我的').tap();
    await button(page, /账号与安全/).tap();
    const formComes = await late(() => button(page, /^手机/).tap());
    await formComes();
    await expect(dialog(page, '换绑手机')).toBeVisible();
  });
});

test.describe('search results', () => {
  // Puts the document straight into the account's work, so the search can find it without an
  // assistant having written it.
  const addDocument = ({ store }: LocalService, { phone }: Person) =>
    workOf(store.account(phone)).documents.push({ path: 'notes/报价.txt', kind: 'note', content: '报价是三万元。', mtime: Date.now() });

  // Each case holds back only the files of the feature that shows the hit. The code of the search
  // itself comes normally, so the hit can be tapped before the feature is there.
  for (const [what, hit, feature] of [['林晓', '次会议', /\/memory-/], ['报价', '产出 · ', /\/assistant-/]] as const) {
    test(`${what} opens, even if the search was opened before the feature had come`, async ({ page, person, site, late }) => {
      addDocument(site.service, person);
      person.has({ title: '路线图评审', people: ['林晓'], summary: '延后一周' });
      const come = await late(async () => {
        await person.open();
        await button(page, '全局搜索').tap();
      }, feature);
      await search(page).fill(what);
      await page.locator('.kx-gsearch-item', { hasText: hit }).tap();
      await come();
      await expect(page.getByRole('dialog', { name: new RegExp(what) })).toBeVisible();
    });
  }

  test('a document that comes late doesn’t open over the messages that were opened since', async ({ page, person, site }) => {
    addDocument(site.service, person);
    await person.open();
    await ready(page);
    await button(page, '全局搜索').tap();
    await search(page).fill('报价');
    // Here the code is present and the content is late: the service answers the request for the
    // document only when the gate opens.
    const text = gate();
    site.service.faults.add({ path: 'agent/artifacts/*', until: text.opened });
    await page.locator('.kx-gsearch-item', { hasText: '产出 · ' }).tap();
    await button(page, /消息中心/).tap();
    await expect(dialog(page, '消息中心')).toBeVisible();
    text.open();
    await settle(page);
    await expect(dialog(page, '报价.txt')).toHaveCount(0);
  });
});

test('open messages offer a file that is ready as soon as the code for that has come', async ({ page, person, site, late }) => {
  notify(site.service.store.account(person.phone), { category: 'export_ready', title: 'PDF 已生成' });
  // The messages open without the held file, so the message is visible at first without its offer.
  // After come() the same open dialog has to gain it.
  const come = await late(() => person.open(), /\/detail-/);
  await button(page, /消息中心/).tap();
  const message = dialog(page, '消息中心').getByRole('button', { name: /PDF 已生成/ });
  await expect(message).toBeVisible();
  await come();
  await expect(message).toContainText('取件');
});

test('three taps on the import open the shell’s file picker once, and a later one opens it again', async ({ page, person, late }) => {
  const choose = button(page, '导入录音');
  const come = await late(async () => {
    await person.openInShell();
    await expect(choose).toBeVisible();
  }, /\/imports-/);
  // The handle refers to the array inside the page, so jsonValue() reads its current content each
  // time. The replaced picker counts its calls and returns no files, so that no sheet gets in the
  // way.
  const pickers = await page.evaluateHandle(() => {
    const opened: string[] = [];
    window.KestroNative!.pickImportFiles = async () => {
      opened.push('picker');
      return { items: [], rejected: [] };
    };
    return opened;
  });
  for (let tap = 0; tap < 3; tap++) await choose.tap();
  await come();
  // Exactly one: the three taps made before the code came are neither lost nor carried out three
  // times.
  expect(await pickers.jsonValue()).toHaveLength(1);
  await choose.tap();
  await expect.poll(() => pickers.jsonValue()).toHaveLength(2);
});

test.describe('the welcome', () => {
  const welcome = (page: Page) => dialog(page, '欢迎使用 Odalen Halvane');

  // Opens the page once to sign in, then removes the mark of a finished welcome. The page is
  // loaded again because it would otherwise have started as for a known user.
  async function openAsNewUser(page: Page, person: Person): Promise<void> {
    await person.open();
    await page.evaluate(() => localStorage.removeItem('kx_onboarded'));
    await page.reload();
  }

  /** On a slow machine, the welcome would come before the tap: the page's time stands still until then. */
  async function tapFirst(page: Page, person: Person, control: Locator): Promise<void> {
    await page.clock.install();
    // The clock can only be paused at a time that it hasn't passed yet, hence a second ahead.
    await page.clock.pauseAt(Date.now() + 1000);
    await openAsNewUser(page, person);
    await control.tap();
    await page.clock.resume();
  }

  test('doesn’t open over the search that a new user has begun', async ({ page, person, late }) => {
    const come = await late(async () => {
      await openAsNewUser(page, person);
      // The user begins the search when the welcome has already been requested, which is the case
      // where it could still open on top.
      await page.waitForRequest(/welcome/);
    }, /welcome/);
    await button(page, '全局搜索').tap();
    await search(page).fill('周会');
    await come();
    await expect(welcome(page)).toHaveCount(0);
    await expect(search(page)).toBeFocused();
  });

  // Holds back only the search, so the welcome is free to come at its time and could displace the
  // sheet that the user is waiting for.
  test('doesn’t cancel the search that a new user has tapped before', async ({ page, person, late }) => {
    const come = await late(() => tapFirst(page, person, button(page, '全局搜索')), /\/(panel|results)-/);
    await ready(page);
    // The time of the welcome.
    await page.clock.runFor(1000);
    await come();
    await expect(search(page)).toBeFocused();
  });

  test('doesn’t cover the first recording, which begins when the browser has asked for the microphone', async ({ page, person }) => {
    await page.addInitScript(() => {
      const { mediaDevices } = navigator;
      // The browser's method needs its original object as `this`, so it is bound before the
      // wrapper takes its place.
      const ask = mediaDevices.getUserMedia.bind(mediaDevices);
      // Listens from the loading of the page on, so the permission counts even if it is given
      // before the microphone is asked for.
      const allowed = new Promise((resolve) => addEventListener('allowed', resolve));
      mediaDevices.getUserMedia = async (wanted) => {
        await allowed;
        return ask(wanted);
      };
    });
    await tapFirst(page, person, page.locator('.phone-recbtn'));
    await ready(page);
    // The time of the welcome.
    await page.clock.runFor(1000);
    await settle(page);
    // Until this event the recording hasn't begun although the button was tapped. The time of the
    // welcome has passed in exactly that gap.
    await page.evaluate(() => dispatchEvent(new Event('allowed')));
    await expect(page.locator('#kxStreamText')).toBeVisible();
    await expect(welcome(page)).toHaveCount(0);
  });

  // The counterpart again: without a search or a recording, a late welcome must still appear.
  test('opens when its code has come, if the user has only looked around', async ({ page, person, late }) => {
    const come = await late(() => openAsNewUser(page, person), /welcome/);
    await come();
    await expect(welcome(page)).toBeVisible();
  });
});

test.describe('the list', () => {
  test('doesn’t ask whether to delete a recording once another one has been opened', async ({ page, person, late }) => {
    person.has({ title: '周会', summary: '周会的纪要' });
    await person.open();
    await ready(page);
    // Leaves a recording that exists on the device alone, so the list offers to delete it. It is
    // stored before the reload and has to be there afterwards.
    await page.evaluate(() => window.__kxEnqueueOffline('native', { id: 'n', title: '外壳的录音' } as never, '', 'terminal'));
    const come = await late(async () => {
      await page.reload();
      await button(page, '删除本机录音').tap();
    }, /\/library-/);
    // Opening another recording shows that the user has moved on, so the question about the
    // deletion is outdated.
    await row(page, '周会').tap();
    await expect(screen(page)).toContainText('周会的纪要');
    await come();
    await expect(page.getByText('删除这段本机录音？')).toHaveCount(0);
  });

  test('explains a failed import once, however often it was tapped', async ({ page, person, site, late }) => {
    await person.open();
    await ready(page);
    // Without `times` the refusal remains, so the import stays failed with its reason while the
    // code is being held.
    site.service.faults.add({ path: 'records', method: 'POST', ...refusal(402, 'QUOTA_EXCEEDED', '本月额度已用完') });
    const chooser = page.waitForEvent('filechooser');
    await button(page, '导入录音').tap();
    await (await chooser).setFiles({ name: '会议.wav', mimeType: 'audio/wav', buffer: silence(3) });
    await button(page, '导入 1 个文件').tap();
    const failed = page.locator('.kx-rl-task', { hasText: '本月额度已用完' });
    const come = await late(async () => {
      for (let tap = 0; tap < 3; tap++) await failed.getByRole('button', { name: '重试' }).tap();
    });
    await come();
    await dialog(page, '上传失败').last().getByRole('button', { name: '关闭' }).tap();
    // One dialog was closed above. If each of the three taps had opened its own, two would still
    // be there.
    await expect(page.getByRole('dialog')).toHaveCount(0);
  });
});

test('the Me page offers to add a card as soon as the card’s code has come, and the focus stays where it is', async ({ page, person, late }) => {
  const come = await late(() => person.openInShell(), /\/start-/);
  await button(page, '我的').tap();
  const settings = button(page, /^录音设置/);
  // The focus is set before the card's code comes. The button to add a card is then inserted into
  // the open page, which mustn't rebuild the control that has the focus.
  await settings.focus();
  await come();
  await expect(button(page, /^添加录音卡片/)).toBeVisible();
  await expect(settings).toBeFocused();
});

test('a user who has agreed in the sign-in form isn’t asked again, which would sign in the number of the SIM card', async ({
  page, person, late,
}) => {
  // Prepares the shell without opening the page signed in, because this test is about the sign-in
  // form.
  await person.putInShell();
  const come = await late(() => page.goto('/odalen/app/?embed=android'), /consent-gate/);
  const phone = page.getByLabel('请输入手机号');
  await page.getByLabel('我已阅读并同意').check();
  await phone.fill(person.phone);
  await button(page, '获取验证码').tap();
  await expect(page.getByText('验证码已发送')).toBeVisible();
  await come();
  await expect(page.locator('#od-consent')).toHaveCount(0);
  // The user's own number has to remain in the field; a late sign-in through the SIM card would
  // have taken over from the form.
  await expect(phone).toHaveValue(person.phone);
});

test('a late question about a changed agreement doesn’t interrupt a user who is agreeing in the sign-in form, nor does it come later', async ({
  page, person, late,
}) => {
  await person.putInShell();
  // Stands for a user who agreed to an earlier version. What is already stored is spread last and
  // wins, so a later load of the page doesn't undo an agreement given in the meantime.
  await page.addInitScript(() => void Object.assign(localStorage, { kestro_consent: '1', od_consent_v: '1.1', ...localStorage }));
  const come = await late(() => page.goto('/odalen/app/?embed=android'), /consent-gate/);
  await page.getByLabel('我已阅读并同意').check();
  await page.getByLabel('请输入手机号').fill(person.phone);
  await come();
  await expect(page.locator('#od-consent')).toHaveCount(0);
  // Completes the sign-in, because the question might merely have been put off until the form is
  // gone. That is why its absence is checked a second time at the end.
  await page.getByLabel('短信验证码').fill('123456');
  await button(page, '继续').tap();
  await expect(page.locator('#kx-entry-gate')).toHaveCount(0);
  await ready(page);
  await settle(page);
  await expect(page.locator('#od-consent')).toHaveCount(0);
});
