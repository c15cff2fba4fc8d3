/*
 * Tests recording through the shell, here a local one whose failures can be set. The page calls
 * the shell by window.KestroNative, and the tests disturb it by window.localShell, by replacing
 * single functions of the bridge, or by calling the bridge past the page's buttons. The outcome is
 * read in up to three places: the text on the screen, the shell's list of recordings not yet
 * uploaded, and the records in the service. A replaced function lives in the page, so it must be
 * set after the page has opened and is gone after a reload.
 */
import type { Page } from '@playwright/test';
import { control, record, recover } from './recorder';
import { setHidden } from './set-hidden';
import { expect, test } from './site';
import { settle } from './timing';

test.setTimeout(60_000);

const queued = (page: Page) => page.evaluate(async () => (await window.__kxOfflineSummary()).items.length);
/** The number of the shell's recordings that aren't uploaded yet, without a running one. */
const sessions = (page: Page) => page.evaluate(async () => (await window.KestroNative!.listRecoverable!())!.items?.length ?? 0);

test('the buttons of the shell’s notification mark, pause, resume and end a recording', async ({ page, person, site }) => {
  await person.openInShell();
  await record(page, 1);
  await page.evaluate(() => window.__recActionHandler('mark'));
  // The same action toggles: the first call pauses, the next one resumes.
  await page.evaluate(() => window.__recActionHandler('pause'));
  await expect(page.locator('.kx-s11-live-state')).toHaveText('已暂停');
  await page.evaluate(() => window.__recActionHandler('pause'));
  await expect(page.locator('.kx-s11-live-state')).toHaveText('录音中');
  // The second press comes while the shell is still saving.
  await page.evaluate(() => ['finish', 'finish'].forEach(window.__recActionHandler));
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await expect(page.getByText('录音还没有结束')).toHaveCount(0);
  const { metadata } = site.service.shownRecords(person.phone)[0]!;
  expect(metadata).toMatchObject({ capture_engine: 'native_android', capture_recovered: false });
  expect(metadata!.marks).toHaveLength(1);
  // The shell drops the recording from its list only once it knows of the upload, so this can take
  // a moment.
  await expect.poll(() => sessions(page)).toBe(0);
  // A shell that was killed before it noted the upload offers the recording again.
  const { client_session_id } = metadata as unknown as { client_session_id: string };
  await page.evaluate((id) => window.__kx_app._uploadNative(id, 2), client_session_id);
  // The session id is that of the record already stored, so the repeated upload must not add a
  // second one.
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a pause that the shell refuses is reported and taken back; one by a phone call is shown', async ({ page, person }) => {
  await person.openInShell();
  await record(page, 1);
  await page.evaluate(() => (window.localShell.faults.pauseRecording = 'refuse'));
  await control(page, 'pause').tap();
  await expect(page.getByText('暂停失败，请重试')).toBeVisible();
  await expect(control(page, 'pause')).toHaveText(/暂停/);
  await page.evaluate(() => window.localShell.warn('AUDIO_FOCUS_LOST', '来电中'));
  await expect(page.getByText(/来电中 · 已保存至 00:\d\d/)).toBeVisible();
  await expect(control(page, 'pause')).toHaveText(/继续/);
  // This warning brings no text, so the page has to use its general wording; the one before was
  // shown with its own.
  await page.evaluate(() => window.localShell.warn('CAPTURE_FAILED'));
  await expect(page.getByText(/录音状态发生变化 · 已保存至 00:\d\d/)).toBeVisible();
});

test('a pause or resume that the page missed in the background is shown when the user returns', async ({ page, person }) => {
  await person.openInShell();
  await record(page, 1);
  // The call goes past the page's button, so the page hasn't asked for this pause itself. The
  // event below plays the return to the app.
  await page.evaluate(() => window.KestroNative!.pauseRecording!());
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(control(page, 'pause')).toHaveText(/继续/);
  await control(page, 'pause').tap();
  await expect(page.locator('.kx-s11-live-state')).toHaveText('录音中');
  // Asks the shell too: the label alone could say 录音中 while nothing is recorded.
  expect((await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.paused).toBe(false);

  await control(page, 'pause').tap();
  await expect(page.locator('.kx-s11-live-state')).toHaveText('已暂停');
  await page.evaluate(() => window.KestroNative!.resumeRecording!());
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await expect(page.locator('.kx-s11-live-state')).toHaveText('录音中');
});

test('a pause by the system is reported on all screens; a mistaken warning disappears', async ({ page, person }) => {
  await person.openInShell();
  await record(page, 1);
  const state = page.locator('.kx-s11-live-state');
  const notice = page.locator('.kx-native-warning');
  // The shell pauses by itself, for example because the disk is full.
  await page.evaluate(() => window.KestroNative!.pauseRecording!());
  await expect(notice).toContainText('录音已被系统暂停');
  await expect(state).toHaveText('已暂停');
  // While paused, this button resumes, and the notice has to go with the pause.
  await control(page, 'pause').tap();
  await expect(notice).toBeHidden();

  // Read at once: the next status of the recorder takes the warning back.
  const stateAfterWarning = await page.evaluate(() => {
    // Only the page gets this warning, and the shell goes on recording. The listeners run before
    // dispatchEvent returns, so the text already reads 已暂停 on the next line.
    window.dispatchEvent(new CustomEvent('kestro-native-warning', { detail: { code: 'AUDIO_FOCUS_LOST' } }));
    return document.querySelector('.kx-s11-live-state')!.textContent;
  });
  expect(stateAfterWarning).toBe('已暂停');
  await expect(state).toHaveText('录音中');
  await expect(notice).toBeHidden();

  await page.evaluate(() => window.__kxNavigateTo('talk-text'));
  await page.evaluate(() => window.KestroNative!.pauseRecording!());
  const toast = page.getByText('录音已暂停 · 请回到录音页查看');
  await expect(toast).toBeVisible();
  // A phone call may have covered the toast: it is shown again afterwards.
  await page.evaluate(() => window.kxWalletToast(''));
  await setHidden(page, true);
  // Hiding the page while the recorder is paused must not claim that it goes on.
  await expect(page.getByText('原生录音继续中')).toHaveCount(0);
  await setHidden(page, false);
  await expect(toast).toBeVisible();
});

test('a recorder that receives only silence counts as paused until there is sound, or the user resumes', async ({ page, person }) => {
  await page.clock.install();
  await person.openInShell();
  await record(page, 2);
  const state = page.locator('.kx-s11-live-state');
  const notice = page.getByText(/麦克风被其他应用占用 · 已保存至 00:\d\d/);
  // Takes the last two characters, the seconds: 00:07 gives 7. Minutes are lost, so the recording
  // must stay under one minute.
  const shown = async () => Number((await page.locator('.phone-rectimer').textContent())!.slice(-2));
  // Asks the shell for the length of the recording. It is read just before the shown time, so the
  // comparison below allows a difference of less than 2.
  const recorded = async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.session!.durationSec!;
  const silence = (isSilent: boolean) => page.evaluate((value) => window.localShell.silence(value), isSilent);
  await silence(true);
  await expect(notice).toBeVisible();
  // Taken once the notice is visible, when the page's clock has stopped. Five seconds later it
  // must show the same number, though the shell still records silence.
  const stoodAt = await shown();
  await page.clock.runFor(5000);
  await expect(state).toHaveText('已暂停');
  expect(await shown()).toBe(stoodAt);
  await silence(false);
  await expect(state).toHaveText('录音中');
  await expect(notice).toBeHidden();
  // The file contains the silence: the clock has to catch up, or later marks would be in the wrong place.
  await expect.poll(async () => Math.abs((await recorded()) - (await shown()))).toBeLessThan(2);

  await silence(true);
  await expect(notice).toBeVisible();
  // The recorder is still silent. The button now means resume, and the user's wish counts for more
  // than the silence: two seconds later, the page must still show a running recording.
  await control(page, 'pause').tap();
  await expect(notice).toBeHidden();
  await page.clock.runFor(2000);
  await expect(state).toHaveText('录音中');
});

test('a delayed start of a recording, and its end in the notification, do not switch the screen', async ({ page, person }) => {
  await person.openInShell();
  await record(page, 1);
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { startRecording } = shell;
    // As long as the stop hangs, a new start is turned away as busy, as by a shell that is still
    // saving. Clearing the faults later lets both go through.
    shell.startRecording = async () => (window.localShell.faults.stopRecording ? Promise.reject(new Error('busy')) : startRecording!());
    window.localShell.faults.stopRecording = 'hang';
  });
  await control(page, 'done').tap();
  await page.evaluate(() => document.querySelector<HTMLElement>('.phone-recbtn')!.click());
  await expect(page.getByText('上一段录音正在保存 · 稍后自动开始')).toBeVisible();
  // The user leaves before the delayed start happens. The recording must then begin behind the
  // bar, with this screen left open.
  await page.locator('.phone-bottombar [data-proto-go="me"]').tap();
  await page.evaluate(() => (window.localShell.faults = {}));
  const bar = page.getByRole('button', { name: /正在录音/ });
  await expect(bar).toBeVisible();
  await page.evaluate(() => window.__recActionHandler('finish'));
  await expect(bar).toBeHidden();
  await expect(page.locator('[data-proto-state="me"]')).toBeVisible();
});

test('a recording that the shell has ended by itself is reported, and uploaded with Done', async ({ page, person, site }) => {
  await person.openInShell();
  await record(page, 2);
  await control(page, 'mark').tap();
  // The page is told of nothing: it notices at the next status.
  await page.evaluate(() => window.localShell.loseRecorder());
  await expect(page.locator('.kx-s11-live-state')).toHaveText('录音已中断');
  await control(page, 'done').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ metadata }) => metadata!.marks!.length)).toEqual([1]);

  // The shell has saved the recording, and the page hasn't noticed yet.
  await record(page, 2);
  // Stops the shell directly, so Done meets a recorder that has nothing left to stop.
  await page.evaluate(() => window.KestroNative!.stopRecording!());
  await control(page, 'done').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
  await expect(page.getByText('录音还没有结束')).toHaveCount(0);
});

test('a failed upload by the shell is repeated only by the upload queue, even after a restart', async ({ page, person, site }) => {
  await person.openInShell();
  await record(page, 2);
  site.service.faults.add({ path: 'records', method: 'POST', drop: 'request' });
  await control(page, 'done').tap();
  await expect(page.getByText('网络不稳 · 原音已存本机')).toBeVisible();
  site.service.faults.clear();
  await page.reload();
  // The recovery must leave this recording to the queue, also when another user is signed in.
  const signIn = (phone: string) => page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
  await recover(page);
  // Keeps all but the first three digits. This is another user only if the person's number doesn't
  // begin with 139.
  const next = `139${person.phone.slice(3)}`;
  await signIn(next);
  await recover(page);
  expect(site.service.shownRecords(next)).toHaveLength(0);
  await signIn(person.phone);
  expect(await queued(page)).toBe(1);
  await page.evaluate(async () => window.__kxRetryOffline((await window.__kxOfflineSummary()).items[0]!.id));
  await expect.poll(() => queued(page)).toBe(0);
  // One record, so neither the recoveries nor the retry have uploaded it twice.
  expect(site.service.shownRecords(person.phone)).toHaveLength(1);
});

test('a recording that was removed from the queue is uploaded only when the user retries it', async ({ page, person, site }) => {
  await person.openInShell();
  await record(page, 2);
  // Only the first upload fails; any later one would succeed and show up in the service.
  site.service.faults.add({ path: 'records', method: 'POST', times: 1, status: 502 });
  await control(page, 'done').tap();
  await page.getByRole('button', { name: '管理' }).tap();
  await page.getByRole('button', { name: '移出队列' }).tap();
  await expect(page.getByRole('button', { name: '重试' })).toBeVisible();
  // Right after the start of the phone, the database of the queue may fail to open.
  await page.addInitScript(() => {
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (name, version) {
      // sessionStorage outlives a reload, so the first start can't open the queue, and the second,
      // after awake is set, can. Other databases open as usual.
      if (name === 'kx_offline_queue_v1' && !sessionStorage.getItem('awake')) throw new DOMException('busy', 'UnknownError');
      return open.call(this, name, version);
    };
  });
  await page.reload();
  await recover(page);
  await page.evaluate(() => sessionStorage.setItem('awake', '1'));
  await page.reload();
  await recover(page);
  await settle(page);
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  await page.getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('the recording of a killed app is finished and uploaded once at the next start', async ({ page, person, site }) => {
  await person.openInShell();
  await record(page, 3);
  await control(page, 'mark').tap();
  await page.reload();
  await expect(page.getByText('录音中断，已自动保存')).toBeVisible({ timeout: 15_000 });
  await recover(page);
  // The lists must have the same length, so this also proves that there is just one upload.
  expect(site.service.shownRecords(person.phone).map(({ metadata }) => metadata)).toMatchObject([
    { capture_recovered: true, marks: [expect.any(Number)], recorded_at: expect.any(String) },
  ]);
  expect(await sessions(page)).toBe(0);
});

test('a start, end or recovery that fails in the shell is reported, and nothing is uploaded', async ({ page, person, site }) => {
  await person.openInShell();
  for (const fault of ['reject', 'refuse'] as const) {
    await page.evaluate((name) => (window.localShell.faults.startRecording = name), fault);
    await page.locator('.phone-recbtn').tap();
    await expect(page.getByText('还不能开始录音')).toBeVisible();
    // The dialog may offer either button. If it has both, first avoids the error about an
    // ambiguous locator.
    await page.getByRole('button', { name: '知道了' }).or(page.getByRole('button', { name: '关闭' })).first().tap();
    await expect(page.getByText('还不能开始录音')).toHaveCount(0);
  }
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { startRecording } = shell;
    shell.startRecording = () => {
      // Puts the real function back on the first call, so only one start fails. The wording of the
      // error has to lead to the dialog about the microphone instead of the general one.
      shell.startRecording = startRecording;
      return Promise.reject(new Error('RECORD_AUDIO permission denied'));
    };
  });
  await page.locator('.phone-recbtn').tap();
  await expect(page.getByText('还不能使用麦克风')).toBeVisible();
  await page.getByRole('button', { name: '关闭' }).tap();
  // Replacing the whole object also drops the startRecording fault left by the loop; otherwise the
  // next recording couldn't begin.
  await page.evaluate(() => (window.localShell.faults = { stopRecording: 'empty' }));
  await record(page, 1);
  await control(page, 'done').tap();
  await expect(page.getByText('录音还没有结束')).toBeVisible();
  expect(await page.evaluate(() => window.__kxPending.rows())).toEqual([]);
  // The recorder is lost, and the user's attempt to recover the recording fails.
  await page.evaluate(async () => {
    // The recorder has to be lost first, for the shell doesn't list a running recording.
    window.localShell.loseRecorder();
    window.localShell.faults = { recoverRecording: 'reject' };
    const { items } = (await window.KestroNative!.listRecoverable!())!;
    await window.__kxShowNativeRecovery(items![0]);
  });
  await expect(page.getByText('还是没能整理成功')).toBeVisible();
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
});

test('a shell that does not answer Done is reported; the recording is uploaded when it answers', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  await record(page, 2);
  await page.evaluate(() => (window.localShell.faults.stopRecording = 'hang'));
  await control(page, 'done').tap();
  await page.clock.fastForward('02:00');
  await expect(page.getByText('录音还没有结束')).toBeVisible();
  // The pending call gets its answer now, and the late answer alone must lead to the upload,
  // without another tap.
  await page.evaluate(() => (window.localShell.faults = {}));
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
});

test('a recording that the shell saves for longer than the time limit is uploaded afterwards', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  await record(page, 2);
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { stopRecording, listRecoverable } = shell;
    shell.stopRecording = async () => {
      // The shell stops at once but answers only after 200 s of the page's clock, well over the
      // limit. Until then its list says finalizing.
      const saved = new Promise((resolve) => setTimeout(resolve, 200_000));
      const info = await stopRecording!();
      await saved;
      shell.listRecoverable = listRecoverable;
      return info;
    };
    shell.listRecoverable = async () => ({ items: (await listRecoverable!())!.items!.map((item) => ({ ...item, state: 'finalizing' })) });
    // This stays in force to the end, so the upload can't rely on a recovery by the shell.
    shell.recoverRecording = () => Promise.reject(new Error('busy'));
  });
  await control(page, 'done').tap();
  await expect.poll(() => sessions(page)).toBe(1);
  await page.clock.runFor('02:00');
  await expect(page.getByText('录音还没有结束')).toBeVisible();
  // If the queue is just asking the shell when the recording is saved, its next scan uploads it, a minute later.
  await expect.poll(async () => {
    // The clock moves on with each look: after the two minutes above, 80 s of the 200 are left, so
    // about eight rounds pass before the shell answers.
    await page.clock.runFor('00:10');
    return site.service.shownRecords(person.phone).length;
  }).toBe(1);
});

test('a recording whose end the shell never confirms is uploaded, and the next one can start', async ({ page, person, site }) => {
  await page.clock.install();
  await person.openInShell();
  await record(page, 2);
  await page.evaluate(() => {
    const shell = window.KestroNative!;
    const { startRecording, stopRecording } = shell;
    // The recording is really ended, but the page never hears of it.
    shell.stopRecording = async () => {
      await stopRecording!();
      return new Promise(() => undefined);
    };
    shell.startRecording = async () => {
      // Turns a start away while a recording runs, so the next one can begin only after the page
      // has got the shell to stop.
      if ((await shell.getRecordingStatus!())!.recording) throw new Error('already recording');
      return startRecording!();
    };
    // The original functions are known only inside this callback, so a later step reaches them by
    // an event. The next stop is then ignored, and the one after it works again.
    addEventListener('ignore-stop', () => (shell.stopRecording = () => {
      shell.stopRecording = stopRecording;
      return new Promise(() => undefined);
    }));
  });
  await control(page, 'mark').tap();
  await control(page, 'done').tap();
  await expect.poll(() => sessions(page)).toBe(1);
  // Just over the limit of 90 s: the page's next calls to the shell have limits of a few seconds.
  await page.clock.runFor('01:31');
  await expect.poll(() => site.service.shownRecords(person.phone).map(({ metadata }) => metadata!.marks!.length)).toEqual([1]);
  await expect(page.getByText('录音还没有结束')).toHaveCount(0);

  // This time the shell ignores the command, and goes on recording.
  await record(page, 2);
  await page.evaluate(() => dispatchEvent(new Event('ignore-stop')));
  await control(page, 'done').tap();
  await page.clock.runFor('02:00');
  await expect(page.getByText('录音还没有结束')).toBeVisible();
  await page.evaluate(() => document.querySelector<HTMLElement>('.phone-recbtn')!.click());
  await expect(control(page, 'done')).toBeVisible();
  // The second record is the one whose stop was ignored. Since a start is refused while the shell
  // records, the page must have stopped it first.
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(2);
});
