/*
 * Checks that the app can be used with assistive technology, forced colours and strong
 * enlargement. `SCREENS` drives the axe tests, one per area: each screen is checked alone, then
 * again under each sheet reached through its path of buttons. Sign-in, photo translation and the
 * recording card have their own tests, because they need steps of their own. The last tests look
 * at colours and positions, two of them through `mainControls`, which leads the page from one
 * important control to the next.
 */
import { AxeBuilder } from '@axe-core/playwright';
import type { Locator, Page } from '@playwright/test';
import { drafted } from './drafted';
import { meeting } from './meeting';
import { expect, test, type Person } from './site';
import { watchRequests } from './timing';

// Axe looks for barriers in every screen, and in every sheet that opens over one.

// A test looks at up to fifteen sheets.
test.describe.configure({ timeout: 120_000 });

/**
 * A sheet that is being closed stays in the page for a while. Leaving it out keeps it from being
 * taken for the top one.
 */
const LAYER = '[data-kx-overlay]:not([data-kx-overlay=closing])';

/** Fails if axe finds a serious barrier in this part of the page. */
async function expectUsable(page: Page, where: string, part = 'body') {
  // Legacy mode runs in the page itself; otherwise, each check would open another tab.
  const { violations, passes } = await new AxeBuilder({ page }).setLegacyMode().include(part).analyze();
  // Barriers that axe rates as minor or moderate don't fail the test.
  const found = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
  // A soft check, so that one run reports the barriers of all later screens too. The list names
  // each rule with the elements that break it.
  expect.soft(found.map(({ id, nodes }) => `${id}: ${nodes.map(({ target }) => target).join(', ')}`), where).toEqual([]);
  // Guards against an empty result: where no rule has passed, nothing was really examined.
  expect(passes.length, where).toBeGreaterThan(0);
}

/** Each screen with the buttons that open a sheet over it. A button behind `>` is in that sheet. */
const SCREENS: { [area: string]: { [view: string]: string[] } } = {
  recordings: {
    rec: ['全局搜索', '消息中心'],
    summary: ['导出', '更多', '更多 > 编辑转写', '更多 > 举报内容', '更多 > 删除录音', '会议纪要模板', '显示语言'],
    pendev: [],
  },
  translation: {
    talk: [],
    'talk-text': ['耳机与输出', '语言：'],
    'talk-live': ['切换语言'],
    'talk-listen': [],
    'talk-records': [],
  },
  assistant: {
    agent: [], chat: [], todohub: ['周三之前完成离线上传', '周三之前完成离线上传 > 推迟处理', '发送：'],
    confirm: [], projects: [], calendar: [], artifacts: [], runs: [], timeline: [], health: [],
  },
  memory: { memory: [], person: [], insight: ['查看 2 段证据', '让我反思'], initiatives: [], preferences: ['手动添加', '转写语言'], vocab: [] },
  me: {
    me: [
      '账号与安全', '账号与安全 > 手机', '账号与安全 > 登录密码', '账号与安全 > 注销账号', '录音设置', '录音设置 > 纪要默认模板', '翻译设置', '翻译设置 > 译文音色', '数据管理',
      '数据管理 > 数据导出', '关于Halvane', '关于Halvane > 录音诊断', '关于Halvane > 隐私政策',
    ],
  },
};

for (const [area, screens] of Object.entries(SCREENS)) {
  test(`accessibility (axe): ${area}`, async ({ page, person, site }) => {
    person.has(meeting(12), meeting(5));
    drafted(site.service.store.account(person.phone), 'r1', '报价');
    const allAnswered = watchRequests(page);
    await person.open();
    await page.waitForFunction(() => '__kxPending' in window && window.__kx_app.records.length > 0);
    const layers = page.locator(LAYER);
    for (const [view, sheets] of Object.entries(screens)) {
      // The two screens about a single subject get its id or name; for all others, the lookup
      // gives `undefined`.
      await page.evaluate((to) => window.__kx_app._switchTo(to, { summary: 'r1', person: '小林' }[to]), view);
      const screen = page.locator(`[data-proto-state="${view}"]`);
      await expect(screen).not.toBeEmpty();
      // Waits for the content, because axe would otherwise judge only the loading text.
      await expect(screen.getByText('加载中…')).toHaveCount(0);
      await expectUsable(page, view);
      for (const sheet of sheets) {
        // For `更多 > 编辑转写`, the button at depth 0 is sought on the whole page, and the one at depth
        // 1 only in the top sheet.
        for (const [depth, name] of sheet.split(' > ').entries()) {
          // Not by tap: the second one at the same place would be ignored if axe took less than 300 ms.
          await (depth ? layers.last() : page).getByRole('button', { name }).first().press('Enter');
          // The code of a sheet is fetched when it is first opened. Until then, the sheet before is the last one.
          await allAnswered();
          await expect(layers.last()).toBeVisible();
        }
        // With sheets stacked, only the one that isn't inert is examined.
        await expectUsable(page, `${view} > ${sheet}`, `${LAYER}:not([inert])`);
        // Closes all sheets, so that the next path starts from the bare screen. Since closing ones
        // don't match, the loop ends once each has begun to close.
        while (await layers.count()) await page.keyboard.press('Escape');
      }
    }
  });
}

test('accessibility (axe): sign-in', async ({ page }) => {
  await page.goto('/odalen/app/');
  const agree = page.getByRole('button', { name: '同意并继续' });
  await expect(agree).toBeVisible();
  await expectUsable(page, 'agreements');
  await agree.click();
  await expect(page.getByLabel('请输入手机号')).toBeVisible();
  await expectUsable(page, 'sign-in');
});

test('accessibility (axe): photo translation', async ({ page, person }) => {
  await person.open();
  await page.locator('.phone-bottombar [data-proto-go=talk]').tap();
  await page.getByRole('button', { name: '拍照翻译' }).tap();
  // The width stays 0 until the camera's picture has arrived; before that, axe would see an
  // unfinished screen.
  await page.waitForFunction(() => (document.querySelector('video')?.videoWidth ?? 0) > 0);
  await expectUsable(page, 'camera');
  await page.getByRole('button', { name: '拍照', exact: true }).tap();
  await expect(page.getByRole('button', { name: '[en] 本地服务的示例文字', exact: true })).toBeVisible();
  await expectUsable(page, 'photograph');
});

test('accessibility (axe): recording card', async ({ page, person }) => {
  await person.openInShell();
  await page.evaluate(() => window.localCard.holds(12));
  await page.locator('#kx-pen-add').tap();
  const card = page.getByRole('button', { name: 'Halvane-07' });
  await expect(card).toBeVisible();
  await expectUsable(page, 'found');
  await card.tap();
  await expect(page.getByRole('heading', { name: '卡片已连接' })).toBeVisible();
  await expectUsable(page, 'connected');
  await page.locator('.kx-pen-page [data-act="guide-ok"]').tap();
  await expect(page.getByText('已全部同步')).toBeVisible();
  await expectUsable(page, 'paired');
});

/** The controls that matter most, one after the other, each on its screen. */
async function* mainControls(page: Page, person: Person): AsyncGenerator<Locator> {
  const shown = async (selector: string) => {
    const control = page.locator(`.phone-view.active ${selector}`).first();
    await expect(control).toBeVisible();
    return control;
  };
  // `evaluate` passes on a single argument, hence the array.
  const go = (view: string, of?: string) => page.evaluate(([to, subject]) => window.__kx_app._switchTo(to!, subject), [view, of]);
  person.has(meeting(5, { metadata: { audio_path: 'a' } }));
  await person.open();
  // Some styles come after the first screen.
  await page.waitForFunction(() => '__kxMountOverlay' in window);
  yield shown('.phone-recbtn');
  await go('preferences');
  yield shown('.switch');
  await go('talk');
  yield shown('[aria-label="翻译输入文字"]');
  await go('summary', 'r1');
  await page.getByRole('tab', { name: '转写' }).tap();
  yield shown('.z-pgt');
  yield shown('.z-sk');
  await go('rec');
  // Starts a recording, which the controls yielded after it need.
  await page.locator('.phone-recbtn').tap();
  yield shown('[data-kx-rec-act="done"] .ico');
  yield shown('[data-kx-rec-act="pause"]');
  await go('rec');
  yield shown('[data-kx-rec-act="done"]');
}

test('with the system’s high-contrast colours, no control is invisible', async ({ page, person }) => {
  await page.emulateMedia({ forcedColors: 'active' });
  for await (const control of mainControls(page, person)) {
    // Compares the control with the same place when it is fully transparent. Equal pictures mean
    // that nothing of it could be seen.
    const seen = await control.screenshot();
    await control.evaluate((element) => (element.style.opacity = '0'));
    expect.soft(seen.equals(await control.screenshot()), String(control)).toBe(false);
    // Taken back before the generator goes on, since it taps some of these controls itself.
    await control.evaluate((element) => (element.style.opacity = ''));
  }
});

test('with high-contrast colours, the sentence that is played is legible in Firefox too, which hands on the system’s white text colour', async ({
  page, person,
}) => {
  person.has(meeting(5, { metadata: { audio_path: 'a' } }));
  await person.open();
  await page.evaluate(() => window.__kx_app._switchTo('summary', 'r1'));
  await page.getByRole('tab', { name: '转写' }).tap();
  await page.locator('.z-spk').nth(1).tap();
  // Imitates the inherited white in the browser under test. The sentence passes only if it sets a
  // colour of its own.
  await page.evaluate(() => (document.body.style.color = 'white'));
  await expect(page.locator('.z-spk[aria-current]')).not.toHaveCSS('color', 'rgb(255, 255, 255)');
});

test('on a small phone whose browser enlarges the page to 200%, no control is off the screen', async ({ page, person }) => {
  // At 200%, a screen 360 pixels wide leaves 180 for the page.
  await page.setViewportSize({ width: 180, height: 370 });
  for await (const control of mainControls(page, person)) {
    const { x, width } = (await control.boundingBox())!;
    // Both edges count: a control at 150 that is 40 wide ends at 190 and fails. Only the
    // horizontal position matters, as the page can scroll down.
    expect.soft([x >= 0, x + width <= 180], String(control)).toEqual([true, true]);
  }
});
