/*
 * Drives the app in a browser against a local service and follows recordings from upload, through
 * transcription and minutes, to the moment they are announced, fail or are found again. Tests act
 * from two sides: `upload`, `storeOffline` and the `window.__kx…` calls work in the page, while
 * `holdAt` and `site.service` change what the service will answer next. Many tests first make
 * `stepMs` huge, so that processing stands still, then move the service on and call `kick()`,
 * which makes the page ask for news. `states` reads the list of recordings being processed and
 * `waiting` counts those still to be uploaded. Listeners, routes and faults have to be in place
 * before the action that triggers them.
 */
import type { Page, Request } from '@playwright/test';
import type { LocalService } from '../local/service';
import type { Recording } from '../src/core/records/recording';
import { silence } from '../local/service/silence';
import { endlessAnimations } from './endless-animations';
import { listen } from './listener';
import { moveClock, scanLater } from './upload-queue';
import { control, record } from './recorder';
import { expect, test } from './site';
import { answerTo, gate, settle, watchRequests } from './timing';

/** Uploads a recording like the recorder, but without a microphone, and lets the page follow its processing. */
function upload(page: Page, title: string, draft = ''): Promise<string> {
  // `page.evaluate` hands over a single argument, so title and draft travel as a pair; `as const`
  // keeps its type a pair of strings.
  return page.evaluate(async ([name, words]) => {
    const form = new FormData();
    form.append('audio', new Blob(['sound']), 'rec.webm');
    // The title doubles as `client_ref`, so a test that uploads twice has to use two different
    // titles.
    form.append('client_ref', name);
    form.append('title', name);
    form.append('duration_sec', '60');
    form.append('draft_transcript', words);
    const { data } = await (await fetch('/api/v1/kestrix/records', { method: 'POST', body: form })).json();
    const id = String(data.id);
    // `id` comes after the spread, so that the string made from it replaces whatever type the
    // service sent. The draft goes along as the captions that the page can show until there is a
    // transcript.
    window.__kxPending.enqueue({ ...data, id }, 'rec', { draft: words });
    return id;
  }, [title, draft] as const);
}

/** Stores recordings in the upload queue, as after a failed upload. */
async function storeOffline(page: Page, count: number): Promise<void> {
  // The loop runs in the page because the sound has to be a Blob of that page. Each call is
  // awaited, so the entries are stored one after the other, from `ref-0` on.
  await page.evaluate(async (many) => {
    for (let index = 0; index < many; index++) {
      const payload = {
        blob: new Blob([`sound ${index}`]),
        title: '本机录音',
        duration_sec: 5,
        audioExt: 'webm',
        client_ref: `ref-${index}`,
        dft: '',
        language: 'zh',
      };
      await window.__kxEnqueueOffline('web', payload, 'Failed to fetch');
    }
  }, count);
}

/** Stops the service's processing of the newest recording at a step: 0 transcription, 1 minutes, 3 finished. */
function holdAt({ service }: { service: LocalService }, phone: string, step: number): void {
  // 1e9 ms are more than eleven days, so no step ends by itself during a test. It is set first
  // because the next line multiplies by it: for step 3, `since` lies 3e9 ms back, exactly three
  // steps. The newest recording is the last of the account's list, and with an empty list the line
  // throws, so upload first.
  service.stepMs = 1e9;
  service.store.account(phone).records.at(-1)!.since = Date.now() - step * service.stepMs;
}

/** Has the service answer that a recording's processing has reached a state, and the page ask for it. */
async function advance(page: Page, id: string, reached: Partial<Recording>): Promise<void> {
  // The test answers here in place of the service, with nothing but the id and the given fields.
  // Playwright asks the route added last first, so a further call for the same id overrides the
  // earlier answer.
  await page.route(`**/records/${id}`, (route) => route.fulfill({ json: { ok: true, data: { id, ...reached } } }));
  await page.evaluate(() => window.__kxPending.kick());
}

/**
 * The end of the address matters: requests such as `/records/bare/reprocess` are POSTs too, but no
 * uploads.
 */
const isUpload = (request: Request) => request.method() === 'POST' && request.url().endsWith('/records');
/**
 * An empty array means that the page follows no recording any more.
 */
const states = (page: Page) => page.evaluate(() => window.__kxPending.rows().map(({ state }) => state));
const waiting = (page: Page) => page.evaluate(async () => (await window.__kxOfflineSummary()).items.length);

test('a recording gets its minutes despite reloads at every step, and is announced once', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  await upload(page, '周会');
  // `entries()` pairs each state with its index, which is also the step: 0 for transcribing, 1 for
  // summarizing.
  for (const [step, state] of ['transcribing', 'summarizing'].entries()) {
    // The service is moved before the reload, so the new page has to find out the step by itself,
    // from what it stored and what the service answers.
    holdAt(site, person.phone, step);
    await page.reload();
    await expect.poll(() => states(page)).toEqual([state]);
  }
  holdAt(site, person.phone, 3);
  await page.reload();
  await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
  expect(await states(page)).toEqual([]);
  await page.reload();
  await expect(page.locator('.kx-rl-row')).toHaveCount(1);
  // The absence of the announcement proves something only after the page has had time to make it;
  // the row alone could appear earlier.
  await settle(page);
  expect(await page.getByText('纪要已生成 · 查看').count()).toBe(0);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a finished recording is listed even if the list of recordings cannot be read again', async ({ page, person, site }) => {
  await person.open();
  await expect(page.getByText('还没有录音')).toBeVisible();
  // Added only after the empty list was read and shown. From here on the row can't come from
  // reading the list, only from what the page learns about the recording itself.
  site.service.faults.add({ path: 'records', method: 'GET', status: 500 });
  await upload(page, '周会');
  await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
  await page.evaluate(() => window.__kx_app.loadList());
  await expect(page.locator('.kx-rl-row')).toContainText('周会');
});

test('a finished recording stays listed when the reply to a read from before its upload comes late', async ({ page, person, site }) => {
  person.has({ title: '晨会', summary: '旧纪要' });
  // The list as it is with one recording. The delayed reply below sends it when there are already
  // two.
  const records = site.service.shownRecords(person.phone);
  await person.open();
  const rows = page.locator('.kx-rl-row');
  await expect(rows).toHaveCount(1);
  const line = gate();
  const address = /\/records$/;
  await page.route(address, async (route) => {
    // Holds the reply until `line.open()`. With `times: 1` this applies to the first read of the
    // list only; later ones go on to the service.
    await line.opened;
    await route.fulfill({ json: { ok: true, data: { records, total_records: 1 } } });
  }, { times: 1 });
  const asked = page.waitForRequest(address);
  // `void` keeps `evaluate` from waiting for the read, which can't end before the gate opens;
  // otherwise the test would block itself here.
  await page.evaluate(() => void window.__kx_app.loadList());
  await asked;
  // This promise never settles, so the next read of the list gets no reply. The second row must
  // therefore survive without a fresh list that would repair it.
  const next = site.service.faults.add({ path: 'records', until: new Promise(() => undefined) });
  // The shell has uploaded it: the request layer doesn't know of that change.
  person.has({ id: 'made', title: '周会', summary: '纪要' });
  // Only the id is handed over; title and minutes have to come from the service.
  await page.evaluate(() => window.__kxPending.enqueue({ id: 'made' }));
  await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
  await next.hit;
  // Waiting begins before the gate opens, or the response could be missed. The later read stays
  // unanswered, so the response that matches is the old one that was held back.
  const answered = page.waitForResponse((response) => address.test(response.url()) && response.ok());
  line.open();
  await answered;
  // Without this pause the count of two could be read before the page has dealt with the late
  // reply, and the test would pass whatever the reply does.
  await settle(page);
  await expect(rows).toHaveCount(2);
});

test('a recording that is deleted on another device during its processing leaves the open list for good', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const deleteElsewhere = async () => {
    // Empties the service's own array in place, behind the page's back. The page learns of it only
    // by asking, hence the `kick()`.
    site.service.store.account(person.phone).records.length = 0;
    await page.evaluate(() => window.__kxPending.kick());
  };
  const row = page.locator('.kx-rl-row');
  await upload(page, '周会');
  await page.evaluate(() => window.__kx_app.loadList());
  await expect(row).toContainText('周会');
  await deleteElsewhere();
  await expect(row).toHaveCount(0);

  const id = await upload(page, '晨会');
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  await expect(page.locator('.gen-eta')).toBeVisible();
  await deleteElsewhere();
  await expect(page.locator('#kx-toast')).toHaveText('没有找到');
  const list = page.getByText('还没有录音');
  await expect(list).toBeVisible();
  // Set up before going back, as that step makes the page ask for the deleted recording. The list
  // is checked again after the answer, which must not bring the recording back.
  const answered = answerTo(page, new RegExp(`/records/${id}$`));
  await page.goBack();
  await answered;
  await expect(list).toBeVisible();
});

test('a recording in progress shows its own captions and the remaining time, then its minutes', async ({ page, person, site }) => {
  person.has({ title: '另一条', summary: '旧纪要' });
  site.service.stepMs = 1e9;
  await person.open();
  // Another recording in progress, with captions of its own, so that a mix-up of the two would
  // show.
  await upload(page, '晨会', '别的内容');
  const id = await upload(page, '周会', '第一句话。第二句话。');
  await page.evaluate(() => window.__kx_app.loadList());
  // The progress is shown even if the recording can't be read.
  await page.route(`**/records/${id}`, (route) => route.abort());
  await page.locator(`.kx-rl-row[data-id="${id}"]`).tap();
  const summary = page.locator('[data-proto-state="summary"]');
  await expect(summary).toContainText('预计还需约');
  const added = await page.evaluate((recId) => {
    const { startedAt } = window.__kxPending.get(recId)!;
    const secondsLeftAt = (now: number) => {
      // The page's clock is replaced to compare two moments. At `startedAt` no time has passed; an
      // hour earlier, the elapsed time is -3,600 seconds, and a plain subtraction would add 3,600
      // seconds to the remaining time. Fewer than 10 are allowed. The last replacement stays in
      // force for the rest of the test.
      Date.now = () => now;
      window.__kxZdtGen.progress();
      return Number(document.querySelector('.gen-eta b')!.textContent);
    };
    const before = secondsLeftAt(startedAt);
    return secondsLeftAt(startedAt - 3_600_000) - before;
  }, id);
  expect(added, 'seconds, when the device’s clock is set back by an hour').toBeLessThan(10);
  await page.getByRole('tab', { name: '转写' }).tap();
  await expect(summary).toContainText('第一句话。第二句话。');
  await expect(summary).not.toContainText('别的内容');
  await page.unroute(`**/records/${id}`);
  // This recording was uploaded last, so it is the one that finishes, while the other stays in
  // progress. The route that broke the reading has to be gone by now, or the page couldn't fetch
  // the minutes.
  holdAt(site, person.phone, 3);
  await page.evaluate(() => window.__kxPending.kick());
  // The transcript tab was open until now; the page itself has to change to the minutes.
  await expect(page.getByRole('tab', { name: '纪要' })).toHaveAttribute('aria-selected', 'true');
  await expect(summary).toContainText('第二句话');
  await expect(summary).toBeVisible();
});

test('after a step back, a recording in progress shows its captions again and plays on', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会', '第一句话。');
  await page.evaluate(([recId, url]) => {
    // Gives the entry sound of its own before it is opened: a minute of silence in a data URL,
    // which plays without a microphone or a download.
    window.__kxPending.get(recId)!.localAudio = { url, dur: 60 };
    void window.__kxPending.open(recId);
  }, [id, `data:audio/wav;base64,${silence(60, 8000).toString('base64')}`] as const);
  await page.getByRole('tab', { name: '转写' }).tap();
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  const position = page.locator('.kx-zdt .z-ptime');
  // At least one second must have been played before leaving, or a player that starts again from
  // zero could not be told from one that plays on.
  await expect(position).toContainText(/00:0[1-9] /);
  const leaveAndReturn = async () => {
    await page.evaluate(() => window.__kxNavigateTo('me'));
    await page.goBack();
  };
  await leaveAndReturn();
  const summary = page.locator('[data-proto-state="summary"]');
  await expect(summary).toContainText('第一句话。');
  await expect(position).not.toContainText('00:00 ');
  await expect(page.getByRole('button', { name: '暂停', exact: true })).toBeVisible();
  await page.getByRole('tab', { name: '纪要' }).tap();
  await expect(summary).toContainText('预计还需约');
  // The transcript tab is chosen again on purpose: the later step back to this recording expects
  // its captions.
  await page.getByRole('tab', { name: '转写' }).tap();

  // Details that were shown come back as details.
  const other = await upload(page, '晨会');
  // `_switchTo` leads to the details and `open` to the progress. The checks tell the two views
  // apart by their text: details say that minutes are being made, progress gives an estimate of
  // the remaining time.
  await page.evaluate((recId) => window.__kx_app._switchTo('summary', recId), other);
  await expect(summary).toContainText('纪要正在生成');
  await leaveAndReturn();
  await expect(summary).toContainText('纪要正在生成');

  // Progress comes back with its tab, and also if the details were shown earlier.
  await page.goBack();
  await expect(summary).toContainText('第一句话。');
  await page.evaluate((recId) => window.__kxPending.open(recId), other);
  await expect(summary).toContainText('预计还需约');
  await leaveAndReturn();
  await expect(summary).toContainText('预计还需约');

  // The first minutes are there, but not the mind map.
  holdAt(site, person.phone, 2);
  await leaveAndReturn();
  await expect(summary).toContainText('那我们决定把发布日期推到下周一');
});

test('after a step back, captions stay until the transcript is there, even if a draft of the minutes comes first', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会', '第一句话。');
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  await page.getByRole('tab', { name: '转写' }).tap();
  const leaveAndReturn = async () => {
    await page.evaluate(() => window.__kxNavigateTo('me'));
    await page.goBack();
  };
  await leaveAndReturn();
  // Minutes without a transcript, marked as a draft and with `asr_pending` set: too early to
  // replace the captions.
  await advance(page, id, { summary: '初稿', metadata: { asr_pending: true, summary_source: 'realtime_draft' } });
  // Waits until the app has taken over the draft. Checked sooner, the captions would be there
  // simply because nothing had arrived yet.
  await expect.poll(() => page.evaluate(() => window.__kx_app.activeRecord?.summary)).toBe('初稿');
  await expect(page.locator('.gen-draft')).toContainText('第一句话。');
  await leaveAndReturn();
  await expect(page.locator('.gen-draft')).toContainText('第一句话。');

  const summary = page.locator('[data-proto-state="summary"]');
  // Minutes appear by themselves, though further steps follow.
  const transcribed: Partial<Recording> = { transcript: '第一句话。', enrichment_status: 'processing' };
  await advance(page, id, { ...transcribed, summary: '周三发布。', metadata: { summary_source: 'realtime_draft' } });
  await expect(summary).toContainText('周三发布。');
  await advance(page, id, { ...transcribed, summary: '周四发布。', metadata: { summary_source: 'asr' } });
  await expect(summary).toContainText('周四发布。');
});

test('the minutes of an open recording in progress are shown before the last step of its processing, but no draft of them', async ({
  page, person, site,
}) => {
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会', '第一句话。');
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  const summary = page.locator('[data-proto-state="summary"]');
  const transcribed: Partial<Recording> = { transcript: '第一句话。', enrichment_status: 'processing' };
  await advance(page, id, { ...transcribed, summary: '周三发布。', metadata: { summary_source: 'realtime_draft' } });
  // The app holds the draft from here on, yet the view must go on showing the remaining time.
  // Without this wait, the next check would only see the state before the answer.
  await expect.poll(() => page.evaluate(() => window.__kx_app.activeRecord?.summary)).toBe('周三发布。');
  await expect(summary).toContainText('预计还需约');
  // No `summary_source` this time, so nothing marks these minutes as a draft, and they are shown.
  await advance(page, id, { ...transcribed, summary: '周四发布。' });
  await expect(summary).toContainText('周四发布。');
  // Made anew, before the last step too.
  await advance(page, id, { ...transcribed, summary: '周五发布。' });
  await expect(summary).toContainText('周五发布。');
});

test('minutes that come before the last step are announced then, from one answer of the service, and not again at the end', async ({
  page, person, site,
}) => {
  // Listening begins before the app is opened, so that nothing said from the start on is missed.
  const heard = await listen(page);
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会');
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  await expect(page.getByText(/^生成转写 · /)).toBeVisible();
  await page.route(`**/records/${id}`, (route) => route.abort());
  const news = { id, transcript: '第一句话。', summary: '周四发布。', enrichment_status: 'processing' };
  // The newer route is asked first, but only once; after that the older one breaks every request
  // for this recording again. Text and announcement must both come from this single answer.
  await page.route(`**/records/${id}`, (route) => route.fulfill({ json: { ok: true, data: news } }), { times: 1 });
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.locator('[data-proto-state="summary"]')).toContainText('周四发布。');
  const told = async () => (await heard()).said.filter((text) => text.startsWith('纪要已生成'));
  await expect.poll(told).toHaveLength(1);
  // The recording is left before the last answer, so that its end is reached while the user is
  // elsewhere, where an announcement would be plausible.
  await page.goBack();
  // This route is newer than the broken one and takes over. The minutes have changed as well, and
  // even so the end must not be announced a second time.
  await advance(page, id, { ...news, summary: '周四发布新版。', enrichment_status: 'done' });
  await expect.poll(() => states(page)).toEqual([]);
  await settle(page);
  expect(await page.getByText('纪要已生成 · 查看').count()).toBe(0);
});

test('while minutes are made, no animation is endless, but the running step goes on blinking', async ({ page, person, site }) => {
  // With reduced motion, a page may leave animations out, and the check for endless ones could
  // pass for that reason alone.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会');
  await page.evaluate(() => window.__kx_app.loadList());
  await page.locator(`.kx-rl-row[data-id="${id}"]`).tap();
  // The placeholders must be on the screen first; an earlier look at the animations could find
  // none.
  await expect(page.locator('.gen-coming')).toHaveCount(3);
  expect(await endlessAnimations(page)).toEqual([]);
  // Ends the animations that exist now, so the blinking seen below can't be left over from them.
  // The ring then has to be visible, hidden and visible again.
  await page.evaluate(() => document.getAnimations().forEach((animation) => animation.cancel()));
  // The blinking part is a pseudo-element, which a locator can't address; its opacity is read from
  // the computed style.
  const ring = () => page.locator('.gen-steps .running i').evaluate((mark) => getComputedStyle(mark, '::before').opacity);
  for (const opacity of ['1', '0', '1']) await expect.poll(ring).toBe(opacity);
});

test('a recording in progress and a finished one are never played at the same time', async ({ page, person, site }) => {
  const addSound = (id: string) => site.service.store.saveAudio(id, 'audio/wav', silence(60, 8000));
  person.has({ id: 'old', title: '旧会', summary: '旧', transcript: '旧', metadata: { audio_path: 'a' } });
  addSound('old');
  site.service.stepMs = 1e9;
  // Installed before the app loads, to catch every media element that is started through `play`,
  // also one that was never added to the document and that no selector would find.
  await page.addInitScript(() => {
    const sounds = ((window as unknown as { sounds: HTMLMediaElement[] }).sounds = []) as HTMLMediaElement[];
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      // An element counts once however often it is started, so the number below is one of players,
      // not of calls.
      if (!sounds.includes(this)) sounds.push(this);
      return play.call(this);
    };
  });
  const sounding = () =>
    page.evaluate(() => (window as unknown as { sounds: HTMLMediaElement[] }).sounds.filter(({ paused }) => !paused).length);
  await person.open();
  const id = await upload(page, '新会');
  addSound(id);
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  await expect.poll(sounding).toBe(1);
  // The new recording is still playing at this point; nothing in the test pauses it.
  await page.evaluate(() => window.__kx_app.setActive('old'));
  await expect(page.getByRole('heading', { level: 1 })).toHaveText('旧会');
  await page.getByRole('tab', { name: '转写' }).tap();
  await page.getByRole('button', { name: '播放', exact: true }).tap();
  // The button shows that the second player has started. Only then does a count of one mean that
  // the first has stopped.
  await expect(page.getByRole('button', { name: '暂停', exact: true })).toBeVisible();
  expect(await sounding()).toBe(1);
});

test('a recording whose transcription failed is not announced as ready, and can be processed again', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会');
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  await expect(page.getByText(/^生成转写 · /)).toBeVisible();
  await page.getByRole('tab', { name: '转写' }).tap();
  // Set before the move to step 3, so that the page can't see the recording finish successfully in
  // between.
  site.service.store.account(person.phone).records[0]!.outcome = 'failed';
  holdAt(site, person.phone, 3);
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.getByText('这次处理还没有完成')).toBeVisible();
  await expect(page.getByText('纪要已生成')).toHaveCount(0);
  await expect(page.getByText('生成中')).toHaveCount(0);
  // In the title line, also readers who have scrolled down in the captions see it.
  await expect(page.getByRole('heading', { name: '周会' }).locator('+ p')).toHaveText('01:00 · 这次还没生成');
  await page.getByRole('button', { name: '再试一次' }).tap();
  await expect(page.getByText('终稿生成中')).toBeVisible();
  await page.getByRole('tab', { name: '纪要' }).tap();
  await expect(page.getByText(/^生成转写 · /)).toBeVisible();
  // The test doesn't set `outcome` back; it relies on the request for another try having started
  // the processing anew.
  holdAt(site, person.phone, 3);
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.locator('[data-proto-state="summary"]')).toContainText('这是本地服务的示例转写');
});

test('the failure of a recording is reported to a user who reads another one', async ({ page, person, site }) => {
  person.has({ id: 'other', title: '客户访谈', summary: '客户想要离线使用' });
  site.service.stepMs = 1e9;
  await person.open();
  await upload(page, '周会');
  await page.evaluate(() => window.__kx_app._switchTo('summary', 'other'));
  // The other recording was there before the upload, so the last one in the list is the one that
  // fails.
  site.service.store.account(person.phone).records.at(-1)!.outcome = 'failed';
  holdAt(site, person.phone, 3);
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.locator('#kx-toast')).toHaveText('这条没能整理好，去录音库看看');
});

test('a recording without speech isn’t offered for another try, which would change nothing', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会');
  await page.evaluate((recId) => window.__kxPending.open(recId), id);
  await expect(page.getByText(/^生成转写 · /)).toBeVisible();
  const [stored] = site.service.store.account(person.phone).records;
  stored!.outcome = 'failed';
  // The reason is what sets this failure apart from the one that offers another try. The spread
  // keeps the rest of the metadata.
  stored!.final.metadata = { ...stored!.final.metadata, asr_failure_reason: 'no_valid_audio' };
  holdAt(site, person.phone, 3);
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.getByText('没有识别出足够的说话内容')).toBeVisible();
  await expect(page.getByRole('button', { name: '再试一次' })).toHaveCount(0);
});

test('missing minutes are requested again if the page ends before the reply', async ({ page, person, site }) => {
  person.has({ id: 'bare', title: '周会', transcript: '我们决定把发布日期推到下周一。' });
  await person.open();
  // The first request arrives but is dropped after a second, which leaves time for the reload.
  // `times: 1` lets the repeated request through, and `hit` tells when the first has come in.
  const asked = site.service.faults.add({ path: 'records/bare/reprocess', method: 'POST', times: 1, drop: 'request', delayMs: 1000 }).hit;
  await page.evaluate(() => window.__kxPending.enqueue({ id: 'bare' }));
  await asked;
  await page.reload();
  await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
  // The transcript consists of one sentence, a decision, so the new minutes hold exactly one.
  expect(site.service.shownRecords(person.phone)[0]!.decisions).toHaveLength(1);
});

test('minutes that are finished after their request has timed out are announced as ready', async ({ page, person }) => {
  person.has({ id: 'slow', title: '周会', transcript: '我们决定把发布日期推到下周一。' });
  await person.open();
  await page.route('**/records/slow/reprocess', async (route) => {
    // The request does reach the service, which makes the minutes; only the page is told that it
    // timed out. It has to look for the result instead of trusting the error.
    await route.fetch();
    await route.abort('timedout');
  });
  await page.evaluate(() => window.__kxPending.enqueue({ id: 'slow' }));
  await expect(page.locator('#kxReadyToast')).toHaveText(/纪要已生成/);
});

test('a recording finished overnight is announced as ready, even if the network returns only after the start', async ({ page, person }) => {
  person.has({ id: 'night', title: '晚会', summary: '纪要' });
  await person.open();
  await page.route('**/records/night', (route) => route.abort());
  await page.evaluate(() => {
    window.__kxPending.enqueue({ id: 'night' });
    const [entry] = window.__kxPending.list();
    // Rewrites the stored list as if processing had begun ten hours ago. The page reads it at the
    // reload, and because the route still breaks requests for this recording, it has nothing but
    // this entry to go by.
    localStorage.setItem('kx_pending_v1', JSON.stringify([{ ...entry, state: 'transcribing', startedAt: Date.now() - 10 * 3_600_000 }]));
  });
  await page.reload();
  // Ten hours without an answer must not turn into a failure while the service can't be reached.
  expect(await states(page)).toEqual(['transcribing']);
  await page.unroute('**/records/night');
  await page.evaluate(() => window.__kxPending.kick());
  await expect(page.getByText('纪要已生成 · 查看')).toBeVisible();
  expect(await states(page)).toEqual([]);
});

test('a recording in progress does not fail when the clock is changed', async ({ page, person, site }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const id = await upload(page, '周会');
  await moveClock(page, 3 * 3_600_000);
  // Waiting for the response starts before the page asks. Only after the answer has been dealt
  // with does an unchanged state show that three more hours on the clock did no harm.
  const looked = page.waitForResponse(`**/records/${id}`);
  await page.evaluate(() => window.__kxPending.kick());
  await looked;
  await settle(page);
  expect(await states(page)).toEqual(['transcribing']);
});

test('fifty queued recordings are uploaded once each, within the rate limit of the service', async ({ page, person, site }) => {
  test.slow();
  site.service.stepMs = 1e9;
  // Installed before the app opens, so that its timers run on the controlled clock that is moved
  // by `runFor` further down.
  await page.clock.install();
  await person.open();
  await storeOffline(page, 50);
  site.service.rateLimit.perMinute = 200;
  // Marks the place in the log, so that only the requests of the uploads are counted. With 200 a
  // minute for 50 recordings, there are four for each on average.
  const before = site.service.log.length;
  await scanLater(page);
  await expect.poll(() => waiting(page), { timeout: 45_000 }).toBe(0);
  const calls = site.service.log.slice(before);
  console.info(`50 recordings took ${calls.length} requests`);
  expect(calls.filter(({ status }) => status === 429)).toEqual([]);
  expect(site.service.shownRecords(person.phone)).toHaveLength(50);
  // The next minute, in which the page asks for their minutes, passes in seconds.
  site.service.rateLimit.perMinute = Infinity;
  const uploaded = site.service.log.length;
  const answered = watchRequests(page);
  // 24 rounds of 2.5 seconds make up the minute. The replies are awaited after each round, so that
  // what the page does next falls into the right part of it. Fewer than 150 requests means fewer
  // than three for each recording.
  for (let second = 0; second < 60; second += 2.5) {
    await page.clock.runFor(2500);
    await answered();
  }
  expect(site.service.log.length - uploaded).toBeLessThan(150);
});

for (const [situation, fault] of Object.entries({
  'the reply is lost': { drop: 'reply' },
  'a gateway answers with an error page': { status: 502, body: '<html>Bad gateway</html>' },
  'the service limits requests': {
    status: 429,
    body: '{"ok":false,"error":{"code":"QUOTA_RATE_LIMITED","message":"exceeded 200 req/min","retryAfter":3}}',
    headers: { 'Retry-After': '3' },
  },
  'the token is refused': { status: 401, body: '{"ok":false}', times: 2 },
} as const)) {
  test(`a queued recording is uploaded once when ${situation}`, async ({ page, person, site }) => {
    await person.open();
    await storeOffline(page, 1);
    // The spread comes last, so a situation can bring its own `times`: the refused token hits two
    // requests, the others one.
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, ...fault });
    // After a lost reply, the browser may repeat the request by itself: then the first scan succeeds.
    if ((await scanLater(page))?.failed) await scanLater(page);
    await expect.poll(() => waiting(page)).toBe(0);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  });
}

test('recordings that waited for their upload arrive once each, and tell their own date if the phone’s clock was right', async ({ page, person, site }) => {
  await person.open();
  const day = 86_400_000;
  // `clock` is how far the phone's clock is off when the recording is stored. The third brings it
  // to about zero, the start of 1970. The last has metadata that breaks off and can't be parsed,
  // but must arrive all the same.
  const made = [
    { clock: -3 * day, client_ref: 'three days ago' },
    { clock: day, client_ref: 'in the future' },
    { clock: -Date.now(), client_ref: 'in 1970' },
    { clock: -3 * day, client_ref: 'unreadable', metadata: '{"marks":[' },
  ];
  await page.evaluate(async (recordings) => {
    const now = Date.now;
    for (const { clock, ...recording } of recordings) {
      // Shifts the page's clock for the storing of this one entry. The real function is put back
      // after the loop, so that the upload runs at the right time.
      Date.now = () => now() + clock;
      const payload = { ...recording, title: '本机录音', duration_sec: 5, audioExt: 'webm', dft: '', language: 'zh' };
      await window.__kxEnqueueOffline('web', { ...payload, blob: new Blob(['sound']) }, 'Failed to fetch');
    }
    Date.now = now;
  }, made);
  await scanLater(page);
  await expect.poll(() => waiting(page)).toBe(0);
  const records = site.service.shownRecords(person.phone);
  // Sorted, because the order of arrival doesn't matter. A duplicate would show as an additional
  // entry, a lost recording as a gap.
  expect(records.map(({ metadata }) => metadata!.client_ref).sort()).toEqual(made.map(({ client_ref }) => client_ref).sort());
  const then = new Date(Date.now() - 3 * day);
  for (const { id, metadata } of records) {
    // Only the first gets a date of its own. Future and 1970 are no believable dates, and the
    // unreadable one, though stored with the same clock as the first, shows none either. Months
    // count from zero: 28 February gives 1 + 1, so 2月28日.
    const date = metadata!.client_ref === 'three days ago' ? ` · 录于 ${then.getMonth() + 1}月${then.getDate()}日` : '';
    await expect(page.locator(`[data-id="${id}"] .kx-rl-d`)).toHaveText(new RegExp(`^今天 \\d\\d:\\d\\d${date} · 00:05`));
  }
});

test('a recording whose upload reply was lost is found in the list of recordings, and not uploaded again', async ({ page, person, site }) => {
  // The page follows the recording until its minutes are there.
  site.service.stepMs = 1e9;
  await person.open();
  await storeOffline(page, 1);
  // The service stores the recording, but the page never hears of it. The fault has no `times` and
  // stays until `clear()`, so a repeat by the browser fails as well.
  site.service.faults.add({ path: 'records', method: 'POST', drop: 'reply' });
  expect(await scanLater(page)).toMatchObject({ failed: 1 });
  site.service.faults.clear();
  expect(await waiting(page)).toBe(1);
  const before = site.service.log.length;
  // Nothing is claimed for an upload, and yet the queue empties: the page has recognized its
  // recording in the list.
  expect(await scanLater(page)).toMatchObject({ claimed: 0 });
  await expect.poll(() => waiting(page)).toBe(0);
  expect(site.service.log.slice(before).filter(({ method, path }) => method === 'POST' && path === 'records')).toEqual([]);
  const [record] = site.service.shownRecords(person.phone);
  expect(await page.evaluate((id) => window.__kxPending.has(id), record!.id)).toBe(true);
});

test('a reload during the upload of a queued recording repeats it, without a duplicate', async ({ page, person, site }) => {
  await person.open();
  await storeOffline(page, 1);
  const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, drop: 'reply', delayMs: 1500 }).hit;
  await moveClock(page, 40_000);
  // The scan isn't awaited, for the reload has to come while its upload is under way. `sent` tells
  // when the request has arrived, and the delay of 1.5 seconds leaves time to reload.
  await page.evaluate(() => void window.__kxScanOffline());
  await sent;
  // The list can't be read: the page would find the recording there, and not upload it again.
  site.service.faults.add({ path: 'records', method: 'GET', status: 503 });
  await page.reload();
  expect(await waiting(page)).toBe(1);
  await moveClock(page, 200_000);
  await page.evaluate(() => window.__kxScanOffline());
  await expect.poll(() => waiting(page)).toBe(0);
  // The service has received the same recording twice by now and must still show one.
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a queued recording whose upload the user stops stays on the device, and can be uploaded later', async ({ page, person, site }) => {
  await person.open();
  await storeOffline(page, 1);
  const [item] = await page.evaluate(async () => (await window.__kxOfflineSummary()).items);
  // The fault would end the request only after 30 seconds, but the failure is awaited for 10. If
  // it comes in time, it was the stop that caused it.
  const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, drop: 'request', delayMs: 30_000 }).hit;
  const ended = page.waitForEvent('requestfailed', { predicate: isUpload, timeout: 10_000 });
  await page.evaluate((id) => void window.__kxRetryOffline(id), item!.id);
  await sent;
  await page.evaluate((id) => window.__kxCancelOffline(id), item!.id);
  await ended;
  // A scan must leave a recording alone that the user has stopped; only the explicit retry below
  // takes it up again.
  expect(await scanLater(page)).toMatchObject({ claimed: 0 });
  expect(await waiting(page)).toBe(1);
  await page.evaluate((id) => window.__kxRetryOffline(id), item!.id);
  await expect.poll(() => waiting(page)).toBe(0);
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('stopping an upload in one tab ends it in the tab that is uploading', async ({ page, person, site, context }) => {
  await person.open();
  await storeOffline(page, 1);
  const [item] = await page.evaluate(async () => (await window.__kxOfflineSummary()).items);
  // A tab of the same context shares the stored recordings with the first, but runs its own page,
  // so the stop has to be passed on from one to the other.
  const other = await context.newPage();
  await person.signInOn(other);
  await other.goto('/odalen/app/');
  await other.waitForFunction(() => '__kxCancelOffline' in window);
  site.service.faults.add({ path: 'records', method: 'POST', times: 1, drop: 'request', delayMs: 30_000 });
  // Both are awaited in the first tab, which does the upload, while the stop is given in the
  // second. Here too the 10 seconds are far less than the delay of the fault.
  const [sent, ended] = [page.waitForRequest(isUpload), page.waitForEvent('requestfailed', { predicate: isUpload, timeout: 10_000 })];
  await page.evaluate((id) => void window.__kxRetryOffline(id), item!.id);
  await sent;
  await other.evaluate((id) => window.__kxCancelOffline(id), item!.id);
  await ended;
  expect(await scanLater(page)).toMatchObject({ claimed: 0 });
  expect(await waiting(page)).toBe(1);
  await other.close();
});

test('a retry during the upload of another recording begins after it', async ({ page, person, site }) => {
  await person.open();
  await storeOffline(page, 2);
  const line = gate();
  const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened }).hit;
  let uploads = 0;
  page.on('request', (request) => (uploads += isUpload(request) ? 1 : 0));
  const [first, second] = await page.evaluate(async () => (await window.__kxOfflineSummary()).items);
  await page.evaluate((id) => void window.__kxRetryOffline(id), second!.id);
  await sent;
  // This call is awaited although the gate is still closed, so it must return without waiting for
  // the upload that is under way.
  await page.evaluate((id) => window.__kxRetryOffline(id), first!.id);
  await settle(page);
  // Only the held upload may have been sent. The second follows once the gate is open, without
  // another call by the test.
  expect(uploads).toBe(1);
  line.open();
  await expect.poll(() => waiting(page)).toBe(0);
  expect(site.service.shownRecords(person.phone)).toHaveLength(2);
});

/** Runs in the page. Imitates Safari, where a blob that was read from the database is lost once its entry is overwritten. */
function loseRewritten(): void {
  // Keeps the blobs handed out so far for each entry. `lost` goes by object identity, so a blob
  // read again after the overwriting is a new object and counts as good. The function is sent to
  // the page as source text and may use nothing from outside itself.
  const read = new Map<unknown, Blob[]>();
  const lost = new WeakSet<object>();
  const { get } = Object.getOwnPropertyDescriptor(IDBRequest.prototype, 'result')!;
  Object.defineProperty(IDBRequest.prototype, 'result', {
    get(this: IDBRequest) {
      const result: unknown = get!.call(this);
      // `flat()` makes a single entry and an array of entries look alike. Results without a sound,
      // `undefined` included, are passed over.
      for (const item of [result].flat() as ({ id: number; payload?: { blob?: Blob } } | undefined)[]) {
        if (item?.payload?.blob) read.set(item.id, [...(read.get(item.id) ?? []), item.payload.blob]);
      }
      return result;
    },
  });
  const { put } = IDBObjectStore.prototype;
  IDBObjectStore.prototype.put = function (item: { id: number }, key?: IDBValidKey) {
    // Overwriting an entry spoils the blobs read from it before; an entry that was never read has
    // none to spoil.
    read.get(item.id)?.forEach((sound) => lost.add(sound));
    return put.call(this, item, key);
  };
  const { append } = FormData.prototype;
  FormData.prototype.append = function (name: string, value: string | Blob, ...file: string[]) {
    // A lost blob is sent as an empty one, so the loss shows as a size of zero at the service. The
    // file name is spread, so that calls without one are passed on without a third argument.
    append.call(this, name, ...([value instanceof Blob && lost.has(value) ? new Blob() : value, ...file] as [Blob, string]));
  };
}

test('a recording that is retried during another upload arrives with its sound', async ({ page, person, site }) => {
  await page.addInitScript(loseRewritten);
  await person.open();
  await storeOffline(page, 2);
  const line = gate();
  const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, until: line.opened }).hit;
  const [first, second] = await page.evaluate(async () => (await window.__kxOfflineSummary()).items);
  const retry = (id: number) => page.evaluate((item) => void window.__kxRetryOffline(item), id);
  await retry(first!.id);
  await sent;
  // Asked for while the first upload is held, which is when an overwritten entry could cost the
  // second recording its sound.
  await retry(second!.id);
  line.open();
  await expect.poll(() => waiting(page)).toBe(0);
  const sizes = site.service.shownRecords(person.phone).map(({ id }) => site.service.store.loadAudio(id)!.bytes.length);
  expect(sizes).toHaveLength(2);
  // The stored sounds, such as `sound 0`, have 7 bytes each; one that was lost would arrive with
  // 0.
  expect(Math.min(...sizes)).toBeGreaterThan(0);
});

test('a queued recording is not uploaded to the account of the next user', async ({ page, person }) => {
  await person.open();
  await storeOffline(page, 1);
  const owner = await page.evaluate(() => localStorage.getItem('kestro_user')!);
  // Changes the user only in storage and leaves the queue untouched. The scan must not even
  // consider the recording, and after the change back it must still be there to upload.
  await page.evaluate(() => localStorage.setItem('kestro_user', '{"id":"somebody else"}'));
  expect(await scanLater(page)).toMatchObject({ candidates: 0 });
  await page.evaluate((user) => localStorage.setItem('kestro_user', user), owner);
  expect(await scanLater(page)).toMatchObject({ succeeded: 1 });
});

// Two kinds of loss and two recorders make four tests. With a dropped request the service has
// nothing after the reload; with a dropped reply it already has the recording, and a repeat must
// not double it.
for (const drop of ['request', 'reply'] as const) {
  for (const [recorder, open] of [['the page', 'open'], ['the shell', 'openInShell']] as const) {
    test(`a recording made by ${recorder} arrives once if a reload during its upload cuts off the ${drop}`, async ({
      page, person, site,
    }) => {
      await person[open]();
      await record(page, 3);
      const sent = site.service.faults.add({ path: 'records', method: 'POST', times: 1, drop, delayMs: 1000 }).hit;
      await control(page, 'done').tap();
      await sent;
      await page.reload();
      // One array checks two things: its length shows that there is a single recording, its
      // content that the processing is done.
      const arrived = () => site.service.shownRecords(person.phone).map(({ enrichment_status }) => enrichment_status);
      // In the page, the recording waits in the upload queue after the reload, and the test starts
      // the scan. In the shell it has to arrive without any help.
      if (open === 'open') {
        await expect.poll(() => waiting(page), { timeout: 10_000 }).toBe(1);
        await scanLater(page);
      }
      await expect.poll(arrived, { timeout: 20_000 }).toEqual(['done']);
      await expect.poll(() => states(page), { timeout: 10_000 }).toEqual([]);
      // Installed before another reload, so that the page starts with controlled timers and its
      // search for unsent recordings, due within 20 seconds, can be run at once.
      await page.clock.install();
      await page.reload();
      // Soon after the start, the page looks for unsent recordings: it must not find this one again.
      await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
      await page.clock.runFor(20_000);
      await settle(page);
      await expect(page.locator('.kx-rl-row')).toHaveCount(1);
      await expect(page.locator('.kx-rl-task')).toHaveCount(0);
      expect(arrived()).toEqual(['done']);
    });
  }
}

test('two open tabs keep each other’s recordings in progress', async ({ page, person, site, context }) => {
  site.service.stepMs = 1e9;
  await person.open();
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await other.waitForFunction(() => '__kxPending' in window);
  const id = await upload(page, '周会');
  // Browsers pass changes of localStorage to other tabs with a delay.
  await expect.poll(() => other.evaluate(() => localStorage.getItem('kx_pending_v1'))).toContain(id);
  // The second tab was loaded before the first recording existed. If it stored only what it knew
  // from its start, that recording would be gone from the list.
  await upload(other, '晨会');
  // The reload makes the tab read the stored list afresh, so the two rows show what was really
  // kept.
  await other.reload();
  await expect.poll(() => other.evaluate(() => window.__kxPending.rows().length)).toBe(2);
  // Signing out removes both, for the next user must not see them.
  await page.close();
  await other.evaluate(() => window.KestroAuth.logout());
  // The list is read from storage and not from the tab, since storage is what the next user's page
  // would start with.
  expect(await other.evaluate(() => localStorage.getItem('kx_pending_v1'))).toBe('[]');
});
