import type { Page, Route } from '@playwright/test';
import { decide, workOf } from '../local/service/agent';
import { interruption } from '../local/service/families/assistant';
import { drafted, drafts } from './drafted';
import { expect, storedSession, test } from './site';
import { frames, gate, settle, watchRequests } from './timing';

/**
 * The subject has to follow the label directly, with or without the prefix 关于, so `card(page,
 * '合同')` finds 关于合同 as well but not 新合同. The end is left open: a subject that begins with another
 * one would match both cards.
 */
const card = (page: Page, subject: string) => page.locator('article', { hasText: new RegExp(`主题：(关于)?${subject}`) });

/** Taps on drafts are ignored for a moment after they have appeared or moved. */
const takesTaps = (page: Page) => expect(page.locator('.phone-confirm-card button').first()).not.toHaveCSS('pointer-events', 'none');

/** Opens a second tab, and shows the drafts of the open recording in both. */
async function openSecondTab(page: Page): Promise<Page> {
  // A page of the same context shares `localStorage` with the first, so the second tab is signed
  // in and sees the same stored decisions and edited texts. A new context would act like another
  // device.
  const other = await page.context().newPage();
  await other.goto('/odalen/app/');
  for (const tab of [page, other]) {
    // The app's own script defines this function. Calling it earlier would throw inside the page,
    // so the same wait stands after reloads that are followed by a navigation.
    await tab.waitForFunction(() => '__kxNavigateTo' in window);
    await tab.evaluate(() => window.__kxNavigateTo('confirm'));
    await expect(card(tab, '报价')).toBeVisible();
  }
  return other;
}

test('the edited text of a draft survives other decisions and reloads, and is sent as edited', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价', 2);
  drafted(account, 'a', '合同');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const field = card(page, '合同').getByRole('textbox');
  // The text must be readable in full before it is approved, on small phones too.
  await page.setViewportSize({ width: 360, height: 640 });
  // 200 characters need many lines at a width of 360 pixels. If the field didn't grow with its
  // text, the part scrolled out of sight would make `scrollHeight` larger than `clientHeight`, and
  // the difference would not be 0.
  await field.fill('好'.repeat(200));
  expect(await field.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0);
  await field.fill('合同：改过');
  // The whole name is matched, from `^` to `$`, so this button can't be confused with that of the
  // other card. The prefix is optional because either of the two copies may be the one on the
  // card.
  await page.getByRole('button', { name: /^确认发送：王总 · (关于)?报价$/ }).tap();
  await expect(card(page, '报价')).toHaveCount(0);
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('合同：改过');
  // The draft's own page, opened from the todos, shows the edited text too.
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  // The mails that were sent leave the list when it has been read again.
  await expect(page.locator('[data-apr]')).toHaveCount(1);
  // One row is left by now, so the locator is unambiguous; `tap` would fail on several matches.
  await page.locator('[data-apr]').tap();
  await expect(page.locator('#od-apr-body')).toHaveText('合同：改过');
  await page.getByRole('button', { name: '不再需要' }).tap();
  await page.getByRole('dialog', { name: '不发送这份草稿？' }).getByRole('button', { name: '取消' }).tap();
  await page.getByRole('button', { name: '返回' }).last().tap();
  await expect(page.locator('#od-apr-body')).toBeHidden();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  // The assistant drafts the same mail again: the card shows both texts, and the user can take either.
  const older = workOf(account).runs.at(-1)!.pending_approvals!;
  // Each call of `drafted` adds a run at the end. The run of 样品 is then taken off again and its
  // draft moved into the older run through the live array `older`. This leaves 合同 and 样品 in one
  // run, followed by a newer run with 关于合同.
  drafted(account, 'a', '关于合同');
  drafted(account, 'a', '样品');
  older.push(...workOf(account).runs.pop()!.pending_approvals!);
  await page.reload();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('合同：改过');
  await expect(card(page, '合同').getByText('关于合同：原文')).toBeVisible();
  await page.getByRole('button', { name: '改用 AI 的草稿' }).tap();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('关于合同：原文');
  // A decision on another draft of the older run makes that run the newest, but its old text must not return.
  await card(page, '样品').getByRole('button', { name: '暂不发送' }).tap();
  await expect(card(page, '样品')).toHaveCount(0);
  // The old text would come back with a later read of the runs, so the field is checked again only
  // after the page has come to rest.
  await settle(page);
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('关于合同：原文');
  await page.reload();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('关于合同：原文');

  // Refusing an edited draft by mistake: after a cancelled question, the text is still there.
  await card(page, '合同').getByRole('textbox').fill('合同：再改');
  await card(page, '合同').getByRole('button', { name: '暂不发送' }).tap();
  await page.getByRole('dialog', { name: '不发送这份草稿？' }).getByRole('button', { name: '取消' }).tap();
  await expect(card(page, '合同').getByRole('textbox')).toHaveValue('合同：再改');
  // A text of blanks counts as empty: the approval ends in a message and the card stays, so that a
  // proper text can be filled in next.
  await card(page, '合同').getByRole('textbox').fill(' ');
  await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('正文不能为空')).toBeVisible();
  await card(page, '合同').getByRole('textbox').fill('合同：最后');
  // Only the reply is lost: the page finds out that the mail was sent.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', drop: 'reply', times: 1 });
  // The service carries out this approval although the page gets no answer. The page therefore has
  // to look at the runs again, and the last line shows that it didn't send the mail a second time.
  await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('没有需要二次确认的重要操作')).toBeVisible();
  // Three drafts were made at the start, but two are copies of one mail. One text for each mail,
  // in the order of approval, shows that neither the copy nor the refused 样品 went out.
  expect(workOf(account).sent.map(({ body }) => body)).toEqual(['报价：原文', '合同：最后']);
});

test('a mail drafted after its minutes were opened is listed when their tab is shown again, and when the user returns', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会', summary: '谈了价格' });
  const account = site.service.store.account(person.phone);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('summary'));
  await expect(page.getByText('谈了价格')).toBeVisible();
  const mails = page.locator('[data-zdt-draftrows] .t');
  // The event is dispatched by hand, as the test never really hides the page. For the page's
  // listeners it looks like a return of the user.
  const comeBack = () => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await settle(page);
  // Drafted after the page has come to rest, so the first read of the minutes can't have included
  // it. Only the change of tabs that follows can bring it in.
  drafted(account, 'a', '报价');
  await page.getByRole('tab', { name: '转写' }).tap();
  await page.getByRole('tab', { name: '纪要' }).tap();
  await expect(mails).toHaveText(['邮件 · 报价']);
  drafted(account, 'a', '合同');
  // Reads still under way from the change of tabs would be counted as part of the return below, so
  // they have to end before the count starts.
  await settle(page);
  const reads = () => site.service.log.filter(({ path }) => path.startsWith('agent/runs')).length;
  const before = reads();
  await comeBack();
  await expect(mails).toHaveText(['邮件 · 报价', '邮件 · 合同']);
  await settle(page);
  // One return has to cause exactly one read. The number is taken after the page has come to rest,
  // so a second read that starts a little later would be counted too.
  expect(reads() - before).toBe(1);
  // They stay if they can't be read again.
  site.service.faults.add({ path: 'agent/runs', status: 503 });
  await comeBack();
  // The read is tried three times before the page gives up. Checking the list after the first
  // failure would not show what happens at the end, when the page could still clear it.
  await expect.poll(() => site.service.log.filter(({ status }) => status === 503)).toHaveLength(3);
  await settle(page);
  await expect(mails).toHaveCount(2);
  // They are read again even if the recording can't be.
  site.service.faults.clear();
  // Now the fault hits the recording and no longer the runs. If the page read the mails only after
  // a successful read of the recording, the third mail would not appear.
  site.service.faults.add({ path: 'records/a', status: 503 });
  drafted(account, 'a', '样品');
  await comeBack();
  await expect(mails).toHaveCount(3);
});

// Approving one of several copies has to refuse the others. This test loses those refusals, then
// has the service reject them, and checks that the page hides the copies by itself for as long as
// they are listed.
test('copies of a sent mail are never offered again, even while the service still lists them', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会', summary: '谈了价格' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价', 2);
  drafted(account, 'a', '合同');
  // Counts the drafts that the service still lists, over all runs. It starts at 3, two copies of
  // 报价 and one 合同, and rises to 4 with the copy that is added below.
  const waiting = () => workOf(account).runs.flatMap(({ pending_approvals }) => pending_approvals).length;
  // The request is dropped before the service sees it, so the copies keep waiting there although
  // the user has decided. The approval itself takes another path and gets through.
  site.service.faults.add({ path: 'agent/approve-bulk', drop: 'request' });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(card(page, '报价')).toBeVisible();
  // Another copy is drafted while the user reads: it has to be shown before the mail is sent.
  drafted(account, 'a', '报价');
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  // The first tap sends nothing, because the page finds a copy that the user has not seen. It
  // shows the new state, now one card for three copies, and a second tap is needed.
  await expect(page.getByText('草稿刚有更新')).toBeVisible();
  await expect(card(page, '报价')).toContainText('已归并 2 份重复草稿');
  // The copies, which are refused with the approval, can be read.
  await card(page, '报价').getByText('已归并 2 份').tap();
  await expect(card(page, '报价').getByText('报价：原文')).toHaveCount(2);
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await expect(card(page, '报价')).toHaveCount(0);
  // The refusals of the copies now arrive, but the service can't carry them out.
  site.service.faults.clear();
  // The status is 200 but both results are negative, one for each copy. A page that looked at the
  // status alone would take the copies for refused and forget to hide or retry them.
  site.service.faults.add({ path: 'agent/approve-bulk', status: 200, body: '{"ok":true,"data":{"results":[{"ok":false},{"ok":false}]}}' });
  for (let start = 0; start < 3; start++) {
    // The last start follows a new sign-in.
    if (start === 2) {
      // Signing out and in again starts a new session for the same account. The memory of decided
      // copies has to outlive that, or they would be offered again.
      await page.evaluate(() => window.KestroAuth.logout());
      const session = storedSession(site.service.store.startSession(account));
      await page.evaluate((stored) => void Object.assign(localStorage, stored), session);
      await page.reload();
      await page.waitForFunction(() => '__kxNavigateTo' in window);
      await page.evaluate(() => window.__kxNavigateTo('confirm'));
      await expect(card(page, '合同')).toBeVisible();
    }
    // Each start of the page has to send the refusals again. Waiting for that answer first makes
    // sure that the card is still hidden after the service has rejected them, and not just before.
    const refusedAgain = page.waitForResponse(/approve-bulk/);
    await page.reload();
    await refusedAgain;
    await expect(card(page, '合同')).toBeVisible();
    await expect(card(page, '报价')).toHaveCount(0);
  }
  // Of four drafts one was sent. The two copies and 合同 are still listed, which proves that the
  // page, and not the service, kept the copies out of sight.
  expect(waiting()).toBe(3);
  // The recording's own page doesn't list the copies either.
  await page.evaluate(() => window.__kxNavigateTo('summary'));
  await expect(page.locator('[data-zdt-draftrows] .t')).toHaveText(['邮件 · 合同']);
  // Neither do the todos.
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await page.locator('[data-apr="a"]').last().tap();
  await expect(page.locator('#od-apr-body')).toHaveText('合同：原文');
  await page.getByRole('button', { name: '返回' }).last().tap();
  await expect(page.locator('#od-apr-body')).toBeHidden();
  site.service.faults.clear();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  // With the faults gone, opening the drafts sends the refusals once more. They now take effect,
  // and 合同 is the one draft left.
  await expect.poll(waiting).toBe(1);
});

test('a mail drafted in the general chat, which has no recording, is approved from the todos, with the user\'s changes', async ({
  page, person, site,
}) => {
  const account = site.service.store.account(person.phone);
  drafted(account, '', '合同');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  const row = page.locator('[data-apr=""]');
  await row.tap();
  await card(page, '合同').getByRole('textbox').fill('我的');
  await card(page, '合同').getByText('AI 写的草稿').tap();
  // The second tap of a double tap on "use the AI text" hits neither the button that sends it, which moves, nor the todos beneath.
  await expect(page.locator('.page-body')).not.toHaveCSS('pointer-events', 'none');
  // Measures the button, clicks it and looks up what lies at the same point, all in one call, so
  // no frame or timer can come in between. The point is 9 pixels inside the corner of the button.
  // The hit must be in the dialog but outside `.page-body`, which ignores taps at that moment.
  expect(await page.getByRole('dialog').evaluate((dialog) => {
    const button = dialog.querySelector<HTMLElement>('details .button')!;
    const { x, y } = button.getBoundingClientRect();
    button.click();
    const hit = document.elementFromPoint(x + 9, y + 9)!;
    return dialog.contains(hit) && !hit.closest('.page-body');
  })).toBe(true);
  // Taking the AI's text must not end the editing: the user changes the text again, and this last
  // version is the one that has to be sent.
  await card(page, '合同').getByRole('textbox').fill('我的合同');
  await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('已确认 ✓')).toBeVisible();
  expect(workOf(account).sent.map(({ body }) => body)).toEqual(['我的合同']);
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(row).toHaveCount(0);
});

// A text that the user wrote must not vanish with its draft. The dialog stays open after the
// failed approval, offers the text for copying, and closes when the user puts it away.
test('when a mail of the general chat has expired, the text that the user wrote for it can be copied', async ({
  page, person, site, context,
}) => {
  // The test reads the clipboard back below, which the browser refuses without this permission.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const account = site.service.store.account(person.phone);
  drafted(account, '', '合同');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await page.locator('[data-apr=""]').tap();
  await card(page, '合同').getByRole('textbox').fill('我的合同');
  // Ends the run behind the page's back: the service no longer lists the draft, while the dialog
  // still shows it with the user's text. The page learns of it with the approval.
  Object.assign(workOf(account).runs[0]!, { status: 'aborted', pending_approvals: [] });
  await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByRole('dialog').getByText('我的合同')).toBeVisible();
  await page.getByRole('button', { name: '复制文本' }).tap();
  await expect(page.getByText('已复制')).toBeVisible();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('我的合同');
  await page.getByRole('button', { name: '收起' }).tap();
  await expect(page.getByRole('dialog')).toHaveCount(0);
});

for (const [place, recordId] of [['the general chat', ''], ['a recording', 'a']] as const)
  test(`after a reload, the page of a mail of ${place} finds out whether it was sent`, async ({ page, person, site }) => {
    person.has({ id: 'a', title: '客户会' });
    const account = site.service.store.account(person.phone);
    drafted(account, recordId, '合同');
    const openMail = async () => {
      await page.evaluate(() => window.__kxNavigateTo('todohub'));
      await page.locator('[data-apr]').tap();
    };
    await person.open();
    if (recordId) await page.evaluate(() => window.__kxNavigateTo('confirm'));
    else await openMail();
    // The approval is cut off in the browser, so the service never hears of it. For the page this
    // looks the same as a lost reply, and it has to keep the outcome open.
    await page.route('**/approve', (route) => route.abort());
    await card(page, '合同').getByRole('button', { name: '确认发送' }).tap();
    await expect(page.getByText('没有收到回复，正在确认是否已发出…')).toBeVisible();
    await page.reload();
    await page.waitForFunction(() => '__kxNavigateTo' in window);
    await openMail();
    const dialog = page.getByRole('dialog');
    await expect(dialog.getByText('处理中…')).toBeVisible();
    await expect(dialog.getByText('没有收到回复，正在确认是否已发出…')).toBeVisible();
    // Changes the run as if the mail had been dealt with. The page can see that it no longer
    // waits, but not how it was decided, which is why the message says no more than "handled".
    Object.assign(workOf(account).runs[0]!, { status: 'done', pending_approvals: [] });
    await expect(page.getByText('「合同」这条已经处理过了')).toBeVisible();
    await expect(dialog.getByText('处理中…')).toHaveCount(0);
  });

test('the page of a mail says that it was handled on another device once the user returns, and not before', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  // Waiting for the empty list makes sure that the page has read the drafts once before this mail
  // exists. The test depends on that outdated list.
  await expect(page.getByText('本次没有待确认的重要操作')).toBeVisible();
  drafted(account, 'a', '报价');
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  // The mail is read, but the list that the page has shown before still lacks it.
  site.service.faults.add({ path: 'agent/runs', times: 1 });
  site.service.faults.add({ path: 'agent/runs', status: 502 });
  const hasFailed = page.waitForResponse((reply) => reply.status() === 502);
  await page.locator('[data-apr]').tap();
  await hasFailed;
  await settle(page);
  const state = page.getByRole('dialog').locator('.to .chip');
  // A mail that the older list lacks could be mistaken for one that was handled elsewhere. As long
  // as no newer list proves it, the page must go on saying that it waits.
  await expect(state).toHaveText('需确认');
  site.service.faults.clear();
  const comeBack = () => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  const isRead = page.waitForResponse(/agent\/runs\?/);
  await comeBack();
  // The first return brings a successful read that contains the mail, so the state has to stay.
  // This excludes a page that calls a mail handled after any return.
  await isRead;
  await settle(page);
  await expect(state).toHaveText('需确认');
  // Decides directly in the service, as another device would, without a word to this browser.
  // `drafts` counts the drafts made so far, so `appr_${drafts}` is the id of the latest one.
  decide(account, workOf(account).runs[0]!.id, `appr_${drafts}`, true);
  await comeBack();
  await expect(state).toHaveText('已处理');
});

test('when two tabs approve the same mail with different texts, one is sent, and only its tab says so', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  // A tab that hears of the other's approval before its own tap would ignore the tap.
  await page.context().addInitScript(() => addEventListener('storage', (event) => event.stopImmediatePropagation()));
  await person.open();
  const tabs = [page, await openSecondTab(page)];
  // Each tab writes its own index as the text, "0" or "1". The body of the mail that went out then
  // tells which tab has won.
  for (const [index, tab] of tabs.entries()) await card(tab, '报价').getByRole('textbox').fill(`${index}`);
  const line = gate();
  // Holds back the approvals until both tabs have been tapped. Otherwise the first could be
  // finished before the second starts, and there would be no race.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened });
  const { sent } = workOf(account);
  // A dispatched click needs no checks of position or visibility, so both clicks go out almost
  // together. A real tap would wait for each tab to be ready.
  await Promise.all(tabs.map((tab) => card(tab, '报价').getByRole('button', { name: '确认发送' }).dispatchEvent('click')));
  line.open();
  await expect.poll(() => sent.length).toBe(1);
  const winner = Number(sent[0]!.body);
  const toasts = tabs.map((tab) => tab.locator('#kx-toast'));
  await expect(toasts[winner]!).toContainText('已确认 ✓');
  await expect(toasts[1 - winner]!).toHaveText('这条已经处理过了');
  await expect(card(tabs[1 - winner]!, '报价')).toHaveCount(0);
  // The poll above stops at the first mail. After the loser has shown its message, the number is
  // checked again to exclude a second mail that went out later.
  expect(sent).toHaveLength(1);
});

// The first tab has two texts of its own. One loses to an approval from the other tab and has to
// stay readable, the other is sent from there and must leave nothing behind.
test('when a mail is sent from one tab, the text that the user wrote for it in another can still be copied there', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  drafted(account, 'a', '合同');
  await person.open();
  const other = await openSecondTab(page);
  await card(page, '报价').getByRole('textbox').fill('我的报价');
  await card(page, '合同').getByRole('textbox').fill('我的合同');
  // The second tab still shows the AI's text and sends that. The first tab therefore holds a text
  // that differs from the one sent, and offers it in place of the card.
  await card(other, '报价').getByRole('button', { name: '确认发送' }).tap();
  // It stands where the mail was, not below the others.
  await expect(page.locator('article').first().getByText('我的报价')).toBeVisible();
  await expect(page.locator('[data-gone]')).toContainText('这条已经发出，用的是另一份正文');
  await page.getByRole('button', { name: '收起' }).tap();
  await expect(page.locator('[data-gone]')).toHaveCount(0);
  // A text that was sent is not left over in any tab.
  await other.reload();
  // The reload makes the second tab pick up the text that was typed in the first. It sends exactly
  // this text, so the first tab has nothing to keep for copying.
  await expect(card(other, '合同').getByRole('textbox')).toHaveValue('我的合同');
  await card(other, '合同').getByRole('button', { name: '确认发送' }).tap();
  await expect(page.locator('article')).toHaveCount(0);
  await page.reload();
  await expect(page.getByText('没有需要二次确认的重要操作')).toBeVisible();
  await expect(page.locator('article')).toHaveCount(0);
  expect(workOf(account).sent.map(({ body }) => body)).toEqual(['报价：原文', '我的合同']);
});

test('after an approval without a reply, the draft is read-only until its outcome is known, and is not approved again', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  let approvals = 0;
  // Counts the approval and cuts it off. The count is the proof at the end: neither the clicks on
  // the locked card nor the reload may raise it above 1.
  await page.route('**/approve', (route) => (approvals++, route.abort()));
  await card(page, '报价').getByRole('textbox').fill('我的报价');
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await expect.poll(() => approvals).toBe(1);
  // The second round follows a reload.
  for (let start = 0; start < 2; start++) {
    await expect(card(page, '报价').getByText('没有收到回复，正在确认是否已发出…')).toBeVisible();
    await expect(card(page, '报价').getByRole('textbox')).not.toBeEditable();
    // `tap` would wait for a button that accepts taps. The dispatched click reaches the page at
    // once and shows that it ignores a further approval in this state.
    await card(page, '报价').locator('.actions button').last().dispatchEvent('click');
    if (start === 0) await page.reload();
  }
  // The draft disappears from the service without a trace of its outcome. The mail may have been
  // sent or not, so the page warns of sending it twice and keeps the user's text.
  workOf(account).runs[0]!.pending_approvals = [];
  await expect(page.getByText('这条已经处理过了')).toBeVisible();
  await expect(card(page, '报价')).toHaveCount(0);
  // Called expired, the mail would be sent again by hand.
  await expect(page.locator('[data-gone]')).toContainText('可能已经发出，请留意不要重复发送');
  expect(approvals).toBe(1);
});

test('an approval that never arrived locks the draft in all tabs for a minute; then another text can be sent', async ({
  page, person, site, context,
}) => {
  person.has({ id: 'a', title: '客户会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  // Installed later, it would set back the time that the page measures.
  await page.clock.install();
  await person.open();
  // A second tab, opened before the approval.
  const other = await openSecondTab(page);
  const approved: string[] = [];
  // The route belongs to the context, so approvals from either tab would be noted. Each is
  // recorded with its text and then cut off, so the service never gets one.
  await context.route('**/approve', (route) => (approved.push(route.request().postDataJSON().edited_body), route.abort()));
  const approve = () => card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await approve();
  await expect.poll(() => approved).toEqual(['报价：原文']);
  // The second tab has sent nothing itself. It is locked through the decision that the first has
  // stored, or the user could send another text from there in the meantime.
  await expect(card(other, '报价').getByRole('textbox')).not.toBeEditable();
  // Puts the page's time 61 seconds ahead, just past the minute for which an open approval locks
  // the draft. The service still lists the draft then, so the page may report a failure and unlock
  // it.
  await page.clock.setFixedTime(Date.now() + 61_000);
  await expect(card(page, '报价').getByRole('alert')).toContainText('操作失败：网络异常。');
  await card(page, '报价').getByRole('textbox').fill('改过');
  await approve();
  await expect.poll(() => approved).toEqual(['报价：原文', '改过']);
});

test('a mail that may already be on its way can be refused neither on its own page nor with "refuse all"', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  for (const subject of ['报价', '合同']) drafted(account, 'a', subject);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const refused: string[] = [];
  // Approvals are cut off, while refusals are noted and passed on. Reads have no body, so
  // `decision` is null for them. A refusal of several drafts carries `items`; a single one is put
  // into an array to be treated alike.
  await page.route('**/agent/**', (route) => {
    const decision = route.request().postDataJSON() as { approval_id: string; approved: boolean; items?: { approval_id: string }[] } | null;
    if (decision?.approved) return route.abort();
    if (decision) refused.push(...(decision.items ?? [decision]).map(({ approval_id }) => approval_id));
    return route.continue();
  });
  const isApproved = page.waitForRequest(/approve$/);
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await isApproved;
  await page.evaluate(() => window.__kxNavigateTo('todohub'));
  await page.locator('[data-apr]').first().tap();
  await expect(page.locator('#od-apr-body')).toHaveText('报价：原文');
  await expect(page.getByRole('dialog').getByText('处理中…')).toBeVisible();
  // The click is dispatched because a button that takes no taps would make `tap` wait. Should the
  // page send a refusal after all, it would end up in `refused`.
  await page.getByRole('button', { name: '不再需要' }).dispatchEvent('click');
  await settle(page);
  await page.reload();
  await page.waitForFunction(() => '__kxNavigateTo' in window);
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await page.getByRole('button', { name: '全部拒绝' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '全部拒绝' }).tap();
  // Two drafts are on the page, but one may already be on its way. It is left out of the total,
  // hence 1 of 1, and is mentioned separately.
  await expect(page.getByText('已拒绝 1/1，另有 1 份可能正在发出')).toBeVisible();
  await expect(card(page, '报价')).toBeVisible();
  // Drafts are numbered in the order in which they are made, so this is the id of 合同. The id of 报价
  // would show that a mail on its way was refused as well.
  expect(refused).toEqual([`appr_${drafts}`]);
});

test('mails that are approved one after another don’t wait for each other: all go out, also when the app is closed', async ({
  page, person, site, context,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  const subjects = ['报价', '合同', '样品'];
  for (const subject of subjects) drafted(account, 'a', subject);
  await person.open();
  const other = await openSecondTab(page);
  const line = gate();
  let approvals = 0;
  context.on('request', (request) => (approvals += request.url().endsWith('/approve') ? 1 : 0));
  // No approval is answered before the gate opens. If the page sent the next one only after the
  // answer to the last, the count would stop at 1 and the poll below would fail.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened });
  for (const subject of subjects) await card(other, subject).getByRole('button', { name: '确认发送' }).dispatchEvent('click');
  await expect.poll(() => approvals).toBe(3);
  // The tab is closed after all three requests have left it and before any is answered. They must
  // not be cancelled with it.
  await other.close();
  line.open();
  await expect.poll(() => workOf(account).sent.length).toBe(3);
});

test('when the app is closed before an approval has left it, the user reads that the mail was not sent', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(card(page, '报价')).toBeVisible();
  // The page reads the drafts again before it sends an approval. This read never ends, so the
  // approval is still waiting in the page when the reload throws it away. `hit` tells when the
  // read has arrived.
  const hangs = site.service.faults.add({ path: 'agent/runs', method: 'GET', until: new Promise(() => undefined) }).hit;
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await hangs;
  // The reloaded page has to be able to read the drafts. It finds a stored decision without an
  // outcome and can't know yet that nothing was sent.
  site.service.faults.clear();
  await page.reload();
  await expect(card(page, '报价').getByText('处理中…')).toBeVisible();
  // After the minute the draft is still listed, so the mail can't be on its way any more. The page
  // then turns the open decision into an error.
  await page.clock.setFixedTime(Date.now() + 61_000);
  await expect(card(page, '报价').getByRole('alert')).toContainText('操作失败：网络异常。');
});

test('while the service sends a mail without listing it, the page doesn’t say that nothing waits; a refused one is back', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const run = workOf(account).runs[0]!;
  // Keeps the list itself, so that it can be taken off the run and put back unchanged in both
  // rounds.
  const { pending_approvals } = run;
  // Taps the button and empties the list while the approval is held back, as if the service were
  // busy with the mail. With an answer, the fault replies in place of the service; without one,
  // the approval is carried out.
  const send = async (answer?: { status: number; body: string }) => {
    const line = gate();
    const isUnderWay = site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened, times: 1, ...answer }).hit;
    await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
    await isUnderWay;
    run.pending_approvals = [];
    await expect(page.getByText('正在发送…')).toBeVisible();
    // The list has to be back before the gate opens: the service looks for the draft when it
    // handles the approval, and would not find it in an empty list.
    run.pending_approvals = pending_approvals;
    line.open();
  };
  await send({ status: 400, body: '{"ok":false,"error":{"code":"BAD_ADDRESS","message":"地址无效"}}' });
  // A refused approval has a known outcome, so the error shows at once, without the minute of
  // waiting, and the card can be used for the second attempt.
  await expect(card(page, '报价').getByRole('alert')).toContainText('操作失败：地址无效。');
  await send();
  await expect(page.getByText('没有需要二次确认的重要操作')).toBeVisible();
  expect(workOf(account).sent).toHaveLength(1);
});

test('a mail is sent at once while an earlier read of the drafts hangs', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(card(page, '报价')).toBeVisible();
  const line = gate();
  // `times: 1` holds back a single read, the one started in the next line. The read that the
  // approval makes for itself gets through, which is the point of the test.
  const hangs = site.service.faults.add({ path: 'agent/runs', method: 'GET', until: line.opened, times: 1 }).hit;
  // `void` keeps `evaluate` from waiting for the drawing, which can't end as long as its read
  // hangs.
  await page.evaluate(() => void window.__kx_app._renderConfirm(window.__kx_app.activeRecord));
  await hangs;
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await expect.poll(() => workOf(account).sent.length).toBe(1);
  // Releases the held read after the check, so that no request is left hanging at the end of the
  // test.
  line.open();
});

// In the first case the approval alone is lost, in the second every request is, including the read
// that precedes it. Both have to end in the same message.
for (const [when, fault] of [
  ['', { path: 'agent/runs/*', method: 'POST' }],
  [' without a network', { path: '*' }],
] as const) {
  test(`a mail that could not be sent${when} is reported in a toast after the user has left the drafts`, async ({ page, person, site }) => {
    person.has({ id: 'a', title: '客户会' });
    drafted(site.service.store.account(person.phone), 'a', '报价');
    await page.clock.install();
    await person.open();
    await page.evaluate(() => window.__kxNavigateTo('confirm'));
    await expect(card(page, '报价')).toBeVisible();
    const line = gate();
    // The gate keeps the failure back until the user has left the page. Without it the error could
    // still appear on the card instead of in a toast.
    site.service.faults.add({ ...fault, drop: 'request', until: line.opened });
    await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
    await page.evaluate(() => window.__kxNavigateTo('rec'));
    line.open();
    await expect(async () => {
      // The page's clock is moved on by a second per attempt, which lets its pauses between
      // retries pass quickly. The check itself doesn't wait, so each attempt looks at the state of
      // that second.
      await page.clock.runFor(1000);
      // The toast is gone soon: a limited wait could miss it on a busy machine.
      expect(await page.getByText('「报价」操作失败：网络异常。').isVisible()).toBe(true);
    }).toPass();
  });
}

test('the toast of a sent mail names it while another recording is open; the same mail drafted again has a warning', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' }, { id: 'b', title: '供应商会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  drafted(site.service.store.account(person.phone), 'b', '合同');
  await person.open();
  const open = (id: string) => page.evaluate((of) => window.__kx_app.setActive(of).then(() => window.__kxNavigateTo('confirm')), id);
  await open('a');
  const line = gate();
  // The approval stays open while the other recording is shown. By the time its outcome arrives,
  // the card is gone, and a toast without the subject could be taken to mean the mail on screen.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened });
  await card(page, '报价').getByRole('button', { name: '确认发送' }).tap();
  await open('b');
  await expect(card(page, '合同')).toBeVisible();
  line.open();
  await expect(page.getByText('「报价」已确认 ✓')).toBeVisible();
  // A slower role drafts the same mail after its approval.
  drafted(site.service.store.account(person.phone), 'a', '报价');
  await open('a');
  await page.reload();
  await expect(card(page, '报价')).toContainText('请留意不要重复发送');
});

test('after signing out, no outcome of an approval is shown, and an approval that still waited is not sent', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  // One run has drafted two mails about the same matter. They are decided on one after the other.
  drafted(account, 'a', '报价', 2);
  // Takes the second run off the list and adds its draft to the first. Copies in separate runs
  // would be merged into one card, while these two each have a button.
  const copy = workOf(account).runs.pop()!;
  workOf(account).runs[0]!.pending_approvals!.push(...copy.pending_approvals!);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const line = gate();
  const isUnderWay = site.service.faults.add({ path: 'agent/runs/*', method: 'POST', until: line.opened }).hit;
  // Both approvals are given in the page, but the second waits for the first, which the gate
  // holds. Signing out then happens with one request under way and one not yet sent.
  for (const index of [0, 1]) await page.getByRole('button', { name: /^确认发送/ }).nth(index).dispatchEvent('click');
  await isUnderWay;
  // A handle refers to the array inside the page, which the observer goes on filling. A plain
  // `evaluate` would return a copy taken right away, which would be empty. Watching starts after
  // the sign-out, so what was shown before doesn't count.
  const texts = await page.evaluateHandle(async () => {
    await window.KestroAuth.logout();
    const shown: (string | null)[] = [];
    const observer = new MutationObserver((changes) => shown.push(...changes.map(({ target }) => target.textContent)));
    observer.observe(document.body, { childList: true, subtree: true, characterData: true });
    return shown;
  });
  line.open();
  await expect.poll(() => workOf(site.service.store.account(person.phone)).sent.length).toBe(1);
  // Gives the page time to send the second approval or show a message. Without this pause the two
  // checks below could pass too early.
  await settle(page);
  expect((await texts.jsonValue()).join()).not.toMatch(/操作失败|已确认 ✓|已经处理过/);
  // The first approval had left the page and is carried out. The second was still in the page and
  // must not be sent for a user who has signed out.
  expect(workOf(site.service.store.account(person.phone)).sent).toHaveLength(1);
});

test('a mail that was changed since it was shown is not sent', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  drafted(account, 'a', '报价');
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(card(page, '报价')).toBeVisible();
  const { runs, sent } = workOf(account);
  // Changes the recipient and keeps the id, so a page that compared ids alone would send the mail
  // to somebody the user has not read. It has to compare the content as well.
  runs[0]!.pending_approvals![0]!.preview!.details!.to = '李总';
  await page.getByRole('button', { name: '确认发送' }).tap();
  await expect(page.getByText('草稿刚有更新')).toBeVisible();
  await expect(card(page, '报价')).toContainText('发给 李总');
  expect(sent).toEqual([]);
});

// The taps go to fixed points of the screen rather than to buttons. If the page closed the gap
// after a mail was sent, the next card or the button for drafting again would come to lie under
// the finger.
test('after a mail is sent, nothing moves: who goes on tapping sends no other mail unread, and has none drafted again', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会', todos: [{ title: '发报价', risk_level: 'L2' }] });
  const account = site.service.store.account(person.phone);
  const subjects = ['报价', '合同', '样品'];
  for (const subject of subjects) drafted(account, 'a', subject);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  const sendWithManyTaps = async (subject: string) => {
    const send = card(page, subject).getByRole('button', { name: '确认发送' });
    await send.scrollIntoViewIfNeeded();
    // The position is read after the page accepts taps again, when the cards have come to rest. An
    // earlier one could be outdated by the time of the tap.
    await takesTaps(page);
    const { x, y } = (await send.boundingBox())!;
    await page.touchscreen.tap(x + 9, y + 9);
    await expect(card(page, subject)).toHaveCount(0);
    // The second tap has to come after the moment in which taps are ignored, or that pause would
    // hide a card that has moved under the finger.
    await takesTaps(page);
    await page.touchscreen.tap(x + 9, y + 9);
    await settle(page);
  };
  for (const subject of subjects) await sendWithManyTaps(subject);
  // On this screen, the button of a single mail is where the one that has them all drafted again would be without the mail.
  await page.setViewportSize({ width: 390, height: 740 });
  drafted(account, 'a', '发票');
  await page.reload();
  await sendWithManyTaps('发票');
  await expect(page.getByRole('button', { name: '再起草一遍' })).toBeVisible();
  // What was sent can still be read.
  await expect(page.getByText('发票：原文')).toBeVisible();
  expect(workOf(account).sent.map(({ subject }) => subject)).toEqual([...subjects, '发票']);
  // Three drafts and then one more make four runs. A fifth would mean that a stray tap has had the
  // mails drafted again.
  expect(workOf(account).runs).toHaveLength(4);
  // After all are refused at once, no finger is on a card: the screen shows that nothing waits.
  for (const subject of subjects) drafted(account, 'a', `新${subject}`);
  await page.reload();
  await page.getByRole('button', { name: '全部拒绝' }).tap();
  await page.getByRole('dialog').getByRole('button', { name: '全部拒绝' }).tap();
  await expect(page.getByRole('button', { name: '再起草一遍' })).toBeInViewport();
});

test('a double tap that puts away the text of an expired mail does not put away the next one', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  for (const subject of ['报价', '合同']) drafted(account, 'a', subject);
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  for (const subject of ['报价', '合同']) await card(page, subject).getByRole('textbox').fill(`我的${subject}`);
  // Expires both mails at once, after the user has written a text for each. The reload then shows
  // two texts to be put away, one below the other.
  for (const run of workOf(account).runs) Object.assign(run, { status: 'aborted', pending_approvals: [] });
  await page.reload();
  await expect(page.locator('[data-gone]')).toHaveCount(2);
  await takesTaps(page);
  // The lookup follows the click within the same call. The next text has already moved up by then,
  // so its button would be found at this point if the page accepted taps at once.
  const hit = await page.evaluate(() => {
    const button = document.querySelector<HTMLElement>('[data-gone] button')!;
    const { x, y } = button.getBoundingClientRect();
    button.click();
    return document.elementFromPoint(x + 9, y + 9)?.closest('button')?.textContent;
  });
  await expect(page.locator('[data-gone]')).toHaveCount(1);
  // The lookup yields `undefined` if the point lies on no button. A text here would be the label
  // of the button that a second tap would have pressed.
  expect(hit).toBeUndefined();
});

test('taps are ignored for a moment when switching to the AI text moves the drafts below; approving moves none', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会' });
  const account = site.service.store.account(person.phone);
  for (const subject of ['报价', '合同']) drafted(account, 'a', subject);
  await page.clock.install();
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  // 合同 stands below 报价, so its distance from the top shows each change in the height of the first
  // card.
  const [mine, other] = [card(page, '报价'), card(page, '合同')];
  await mine.getByRole('textbox').fill('报价：改过');
  await mine.getByText('AI 写的草稿').tap();
  const cards = page.locator('.phone-confirm-card');
  await expect(cards).not.toHaveCSS('pointer-events', 'none');
  const line = gate();
  // The approval hangs until the card has been measured in its busy state. It is then lost, so the
  // card comes back and can be used for the second half of the test.
  site.service.faults.add({ path: 'agent/runs/*', method: 'POST', drop: 'request', until: line.opened });
  const top = () => other.evaluate((element) => (element as HTMLElement).offsetTop);
  const before = await top();
  await mine.getByRole('button', { name: '确认发送' }).tap();
  await expect(mine).toHaveAttribute('aria-busy', 'true');
  expect(await top()).toBe(before);
  line.open();
  await expect(async () => {
    await page.clock.runFor(1000);
    // The short timeout lets the loop go on to the next second of the page's clock. With the usual
    // wait, the card would stay busy, as the clock is moved on by the loop.
    await expect(mine).toHaveAttribute('aria-busy', 'false', { timeout: 100 });
  }).toPass();

  // The style is read in the same call as the click, so it shows the state right after the drafts
  // have moved. From outside, the short moment could already be over.
  const isOpenToTaps = await page.evaluate(() => {
    document.querySelector<HTMLElement>('details .button')!.click();
    return getComputedStyle(document.querySelector('.phone-confirm-card')!).pointerEvents !== 'none';
  });
  await expect(mine.getByRole('textbox')).toHaveValue('报价：原文');
  expect(isOpenToTaps).toBe(false);
});

test('drafting whose connection broke is shown as under way, also after a reload, and is not offered again', async ({
  page, person, site,
}) => {
  person.has({ id: 'a', title: '客户会', people: ['王总'], todos: [{ title: '发报价', risk_level: 'L2' }] });
  const { runs } = workOf(site.service.store.account(person.phone));
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  // Makes the service break off the drafting stream after four events. The setting belongs to the
  // module and not to this test's site, so it is deleted below, or later streams would break too.
  interruption.afterEvents = 4;
  const draft = page.getByRole('button', { name: '让 AI 起草这些动作' });
  await expect(draft).toBeVisible();
  // The page reads the runs after the break: they are held back until this test has set the run to "running".
  const line = gate();
  site.service.faults.add({ path: 'agent/runs', method: 'GET', until: line.opened });
  await draft.tap();
  await expect.poll(() => runs.length).toBe(1);
  delete interruption.afterEvents;
  // Keeps the finished drafts aside and sets the run back to an earlier state, in which it is
  // running and has none. They are handed out again further down.
  const { pending_approvals } = runs[0]!;
  Object.assign(runs[0]!, { status: 'running', pending_approvals: [] });
  line.open();
  await settle(page);
  const working = page.getByText('AI 正在起草高风险动作…');
  await expect(working).toBeVisible();
  // It fails after the break: without a word, the button would seem to do nothing.
  Object.assign(runs[0]!, { status: 'error', final_message: '' });
  await expect(page.getByText('起草没有完成，请重试')).toBeVisible();
  runs[0]!.status = 'running';
  await page.reload();
  await expect(working).toBeVisible();
  // The replies take longer than the pause between two looks.
  site.service.faults.add({ path: 'agent/runs', method: 'GET', delayMs: 4000 });
  Object.assign(runs[0]!, { status: 'awaiting_approval', pending_approvals });
  await expect(card(page, '发报价')).toBeVisible();
  site.service.faults.clear();
  // After the mail is sent, the page doesn't ask to have it drafted again.
  await card(page, '发报价').getByRole('button', { name: '确认发送' }).tap();
  const handled = page.getByText('AI 跑过了，没有需要二次确认的重要操作');
  await expect(handled).toBeVisible();
  // The run goes on after its only mail was approved: that is no drafting.
  runs[0]!.status = 'running';
  await page.reload();
  await expect(handled).toBeVisible();

  // A draft that was asked for in the chat appears here without a reload.
  const answer = gate();
  site.service.faults.add({ path: 'agent/chat/stream', until: answer.opened });
  const asked = page.waitForRequest(/chat\/stream/);
  await page.evaluate(() => window.__kxNavigateTo('chat'));
  await page.getByRole('textbox').fill('起草邮件');
  await page.getByRole('textbox').press('Enter');
  // The chat must have sent its request before the user leaves for the drafts. The gate then
  // delays the answer until the page there has shown its old state.
  await asked;
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(handled).toBeVisible();
  answer.open();
  await expect(card(page, '发报价')).toBeVisible();
});

test('drafts that could not be read are shown as an error with a retry, not as "nothing to confirm"', async ({ page, person, site }) => {
  person.has({ id: 'a', title: '客户会' });
  drafted(site.service.store.account(person.phone), 'a', '报价');
  site.service.faults.add({ path: 'agent/runs', method: 'GET', status: 500, body: '{"ok":false}' });
  await person.open();
  await page.evaluate(() => window.__kxNavigateTo('confirm'));
  await expect(page.getByText('加载确认项失败')).toBeVisible();
  site.service.faults.clear();
  await page.getByRole('button', { name: '重试' }).tap();
  await expect(card(page, '报价')).toBeVisible();
});

// Plays 80 random steps on two recordings in two tabs. The listeners below note what was requested
// and what the cards showed, and the end compares these notes with the mails that went out.
test('random decisions in two tabs, lost requests and a slow mail server: each mail is sent at most once, as last shown, and never after a refusal', async ({
  page, person, site, context,
}) => {
  test.slow();
  person.has({ id: 'a', title: '客户会' }, { id: 'b', title: '供应商会' });
  const account = site.service.store.account(person.phone);
  await person.open();
  const tabs = [page, await context.newPage()];
  await tabs[1]!.goto('/odalen/app/');
  for (const tab of tabs) await tab.waitForFunction(() => '__kxNavigateTo' in window);
  const answered = tabs.map(watchRequests);
  /** By draft: the decisions that were requested, even when the request never arrived. */
  const requested = new Map<string, Set<boolean>>();
  // Looks at the requests as they leave either tab, so decisions count that are lost later. The
  // pattern matches single approvals and those sent in bulk, and a refusal in bulk is split into
  // its drafts.
  context.on('request', (request) => {
    const decision =
      request.method() === 'POST' &&
      /approve/.test(request.url()) &&
      (request.postDataJSON() as { approval_id: string; approved: boolean; items?: { approval_id: string; approved: boolean }[] });
    for (const { approval_id, approved } of decision ? (decision.items ?? [decision]) : [])
      requested.set(approval_id, (requested.get(approval_id) ?? new Set()).add(approved));
  });
  /** By draft: the texts on its card at each approval. */
  const approvedTexts = new Map<string, string[]>();
  // The start value depends on the index of the repetition, so repeated runs roll different
  // numbers and a given index rolls the same ones again.
  let state = 7 + test.info().repeatEachIndex;
  // Each state is the last one times 48271, modulo a prime, so it never becomes 0, and the
  // products stay below 2^53 and are exact. From 7, the first state is 337897, which is odd and
  // picks the second tab. The next is 1278240558, which 14 divides, so the first step is "open".
  const roll = (sides: number) => (state = (state * 48_271) % 2_147_483_647) % sides;
  const done = { edit: 0, approve: 0, decline: 0, all: 0, hub: 0, open: 0, lose: 0, hang: 0, wait: 0 };
  // The names that stand here several times are rolled more often: approving has 4 chances in 14,
  // losing and editing 2 each, the others 1. "all" is made rarer still in the loop, as it would
  // empty the list too soon.
  const ways = [
    'open', 'lose', 'lose', 'edit', 'edit', 'approve', 'approve', 'approve', 'approve', 'decline', 'hub', 'all', 'hang', 'wait',
  ] as const;

  const { sent, runs } = workOf(account);
  /** The mail server doesn't answer: the service has taken these drafts off its list, and lists those again that it can't send. */
  let hanging: ((isSent: boolean) => void)[] = [];
  // Takes the whole run's list away, as the service does while it sends, and cuts off the reply.
  // What becomes of the mail is decided later by the function stored in `hanging`. Refusals and
  // drafts that are no longer listed pass through untouched.
  const hang = (route: Route) => {
    type Request = { approval_id: string; approved: boolean; edited_body?: string };
    const { approval_id, approved, edited_body } = route.request().postDataJSON() as Request;
    const run = runs.find(({ pending_approvals }) => pending_approvals!.some(({ id }) => id === approval_id));
    if (!run || !approved) return route.continue();
    const { pending_approvals } = run;
    run.pending_approvals = [];
    hanging.push((isSent) => {
      // The list has to be put back first, whatever the outcome: `decide` needs to find the draft
      // there, and an unsent one has to be listed again.
      run.pending_approvals = pending_approvals;
      if (isSent) decide(account, run.id, approval_id, true, edited_body);
    });
    return route.abort();
  };
  let now = Date.now();
  const waitAMinute = async () => {
    // No request takes that long.
    for (const all of answered) await all();
    for (const end of hanging) end(roll(2) === 0);
    hanging = [];
    // What still waits was not sent: the user may refuse it now.
    for (const { id } of runs.flatMap(({ pending_approvals }) => pending_approvals!)) requested.get(id)?.delete(true);
    // `now` grows with each call, so the second one stands at 122 seconds after the start.
    // Starting from the real time each time could leave the page's time almost unchanged.
    await context.clock.setFixedTime((now += 61_000));
  };

  for (let step = 0; step < 80; step++) {
    if (step % 15 === 0) {
      // Adds new drafts at steps 0, 15, 30, 45, 60 and 75: five subjects for each recording, 16
      // drafts with their copies. `drafts` is read before the call, so each subject is new and its
      // copies share it.
      for (const record of ['a', 'b']) for (const copies of [1, 1, 2, 1, 3]) drafted(account, record, `事项${drafts}`, copies);
    }
    const tab = tabs[roll(2)]!;
    const way = ways[roll(ways.length)]!;
    if (way === 'all' && roll(3)) continue;
    if (way === 'hang' || way === 'wait') {
      done[way]++;
      // The route is used once, so "hang" prepares the next single approval from either tab. It
      // may come many steps later.
      await (way === 'wait' ? waitAMinute() : context.route('**/approve', hang, { times: 1 }));
      continue;
    }
    if (way === 'lose') {
      done.lose++;
      // Loses one or two requests or replies, after 0, 50 or 100 milliseconds. With a lost request
      // nothing has happened, with a lost reply it has, and the page can't tell which.
      site.service.faults.add({ path: 'agent/*', drop: roll(2) ? 'reply' : 'request', times: 1 + roll(2), delayMs: roll(3) * 50 });
      continue;
    }
    if (way === 'open' || (way !== 'hub' && (await tab.locator('article').count()) === 0)) {
      done.open++;
      // The call doesn't wait for the recording to open. With the 0, 6 or 12 frames that follow,
      // the next step can come in the middle of it.
      await tab.evaluate((id) => void window.__kx_app.setActive(id).then(() => window.__kxNavigateTo('confirm')), roll(2) ? 'a' : 'b');
      await frames(tab, roll(3) * 6);
      continue;
    }
    // In one call to the page: between two, the card could be drawn anew with another text.
    const tapped = await tab.evaluate(async ([dice, what, text]) => {
      const confirm = () => document.querySelector<HTMLElement>('.kx-cfm-ok')?.click();
      const pause = () => new Promise((resolve) => setTimeout(resolve, 150));
      if (what === 'hub') {
        window.__kxNavigateTo('todohub');
        await pause();
        document.querySelector<HTMLElement>('[data-apr]')?.click();
        await pause();
        document.querySelector<HTMLElement>('.draft-page .quiet')?.click();
        confirm();
        await pause();
        window.__kxNavigateTo('confirm');
        return {};
      }
      if (what === 'all') {
        document.querySelector<HTMLElement>('.bulk button')?.click();
        confirm();
        return {};
      }
      // Busy cards are locked and those marked as gone have no draft any more, so neither can be
      // edited or decided on.
      const articles = document.querySelectorAll<HTMLElement>('article:not([aria-busy="true"]):not([data-gone])');
      const article = articles[dice % articles.length];
      const field = article?.querySelector('textarea');
      if (!article || !field) return undefined;
      if (what === 'edit') {
        field.value = text;
        // Setting the value from a script fires no event. Without this one the page would not
        // learn of the new text and would send the old one.
        field.dispatchEvent(new Event('input', { bubbles: true }));
      } else {
        // Refusing comes first among the buttons, approving second. The chosen one is clicked
        // again after a possible question was confirmed, like a double tap, which must not lead to
        // a second decision.
        const [decline, approve] = article.querySelectorAll<HTMLElement>('.actions button');
        const button = what === 'approve' ? approve! : decline!;
        button.click();
        confirm();
        button.click();
      }
      return { id: article.dataset.approval!, text: field.value };
    }, [roll(1000), way, `改 ${step}`] as const);
    if (!tapped) continue;
    done[way]++;
    // A draft may be approved several times if earlier attempts were lost, with different texts.
    // All of them are kept, as any of these attempts may be the one that was sent.
    if (way === 'approve') approvedTexts.set(tapped.id!, [...(approvedTexts.get(tapped.id!) ?? []), tapped.text!]);
    await frames(tab, roll(4) * 2);
  }
  site.service.faults.clear();
  // Settles what still hangs and lets the locks run out, so that the final comparison isn't made
  // in the middle of a decision.
  await waitAMinute();
  console.log(`80 steps: ${JSON.stringify(done)}; ${sent.length} mails went out`);
  // Guards against a run in which hardly anything was sent: the checks below would then pass
  // without proving much.
  expect(sent.length).toBeGreaterThan(5);
  // The prefix is removed because copies may differ in it: 关于事项3 and 事项3 are the same action, and
  // sending both would be sending it twice.
  const actions = sent.map(({ subject }) => subject.replace(/^关于/, ''));
  expect(new Set(actions).size, 'each action once').toBe(actions.length);
  for (const { approvalId, body } of sent) expect(approvedTexts.get(approvalId)).toContain(body);
  // The set of a draft has two members if both an approval and a refusal were requested. Those
  // struck out after a minute are gone, so what remains is a real contradiction.
  expect([...requested].filter(([, decisions]) => decisions.size > 1), 'no draft is both approved and refused').toEqual([]);

  // In the end, the page offers only drafts that still wait, and its stored decisions match what was sent.
  for (const record of ['a', 'b']) {
    await page.evaluate((id) => window.__kx_app.setActive(id).then(() => window.__kxNavigateTo('confirm')), record);
    await answered[0]!();
    const waiting = runs
      .filter(({ record_id }) => record_id === record)
      .flatMap(({ pending_approvals }) => pending_approvals!.map(({ id }) => id));
    const shown = await page
      .locator('article[data-approval]')
      .evaluateAll((articles) => articles.map((article) => (article as HTMLElement).dataset.approval!));
    // The comparison goes one way. A listed draft may be hidden, for instance a copy whose refusal
    // was lost, but a card without a waiting draft is an error.
    expect(shown.filter((id) => !waiting.includes(id))).toEqual([]);
  }
  // The id of the draft is the last word of the key, and the value holds the state of the
  // decision.
  const known = await page.evaluate(() =>
    Object.keys(localStorage)
      .filter((key) => key.includes(': draft '))
      .map((key) => [key.split(' ').at(-1)!, (JSON.parse(localStorage[key] as string) as { state: string }).state] as const),
  );
  const isSent = (id: string) => sent.some(({ approvalId }) => approvalId === id);
  // Finds mistakes in both directions: a draft stored as sent that never went out, and one that
  // went out but is stored in another state.
  expect(known.filter(([id, state]) => (state === 'sent') !== isSent(id))).toEqual([]);
});
