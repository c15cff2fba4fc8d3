/*
 * Runs the app page in a Playwright browser against a shell whose methods reject, hang or answer
 * late, then checks what the page shows and which records the service holds. Faults enter through
 * `window.localShell.faults`, keyed by the name of a shell method, or through a replaced method on
 * `window.KestroNative` that may still call the one it replaced. What `page.evaluate` replaces
 * lasts until the next load, whereas an `addInitScript` function runs again at each load and must
 * be registered before it. The page reports its progress to the test through performance marks and
 * DOM state, and the test answers with window events such as `make-file`.
 */
import type { Page } from '@playwright/test';
import { control, reach, record, recover, rows, waiting } from './recorder';
import { expect, test } from './site';
import type { Recording } from '../src/core';
import { settle } from './timing';

// Shells that refuse commands, answer late or never, or still record for an ended page: each recording must be uploaded once,
// to its owner.

test.setTimeout(90_000);

/** Waits until a recording that doesn't belong to this page is long enough for an upload. */
const enoughRecorded = (page: Page) =>
  expect
    .poll(() => page.evaluate(async () => Number((await window.KestroNative!.getRecordingStatus!())!.session!.durationSec)))
    .toBeGreaterThan(1.2);

/**
 * Runs in the page: starts a recording, marks and notes it, as a page does that is killed afterwards. A reload starts no
 * other. `owner` is absent for a guest.
 */
async function leaveRecording(owner: string | void): Promise<void> {
  // An init script runs again on a reload, and `sessionStorage` outlives that reload within the
  // tab. The flag is set before the first await, so it holds even while the start is still
  // unanswered.
  if (sessionStorage.getItem('left')) return;
  sessionStorage.setItem('left', '1');
  // The call goes straight to the shell, past the page's own controls, so the page's code has no
  // part in this start.
  const { id } = (await window.KestroNative!.startRecording!())!;
  // `JSON.stringify` drops an undefined `owner`, so a guest's entry has no such key at all. The
  // key `its key` and the mark at 0 are what a later test finds again in the uploaded metadata.
  localStorage.setItem('kx_native_recordings', JSON.stringify({ [id!]: { clientRef: 'its key', marks: [0], owner } }));
}

/** Lets the shell finish saving a stopped recording. */
const makeFile = (page: Page) => page.evaluate(() => dispatchEvent(new Event('make-file')));

test.describe('the shell', () => {
  test('answers a pause late: the last tap counts', async ({ page, person }) => {
    await person.openInShell();
    await record(page, 1);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { pauseRecording } = shell;
      shell.pauseRecording = async () => {
        // The captured method still obeys the fault of its name, so this await lasts until the
        // test clears the faults. The mark below therefore tells that the pause has really been
        // answered, not just requested.
        const answer = await pauseRecording!();
        performance.mark('paused');
        return answer;
      };
      window.localShell.faults.pauseRecording = 'hang';
    });
    await control(page, 'pause').tap();
    // The label changes while the shell has not answered yet. The second tap thus asks to go on
    // during a pause that is still under way.
    await expect(control(page, 'pause')).toHaveText(/继续/);
    await control(page, 'pause').tap();
    await page.evaluate(() => (window.localShell.faults = {}));
    // Before the late pause, the recorder runs in any case.
    await page.waitForFunction(() => performance.getEntriesByName('paused').length > 0);
    await expect(page.locator('.kx-s11-live-state')).toHaveText('录音中');
    // The label alone could say that it records while the shell stays paused, so the shell is
    // asked as well.
    await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.paused).toBe(false);
  });

  // Each function here is handed to `page.evaluate` and runs in the page, so it can't use any
  // variable of the test.
  for (const [way, again] of [
    ['the notification', () => window.__recActionHandler('finish')],
    ['the next recording', () => document.querySelector<HTMLElement>('.phone-recbtn')!.click()],
    ['its row, without a status call,', () => {
      // With the method deleted, a retry from the row must manage without asking the shell whether
      // it still records.
      delete window.KestroNative!.getRecordingStatus;
      void window.__kxOfflineSummary().then(({ items: [item] }) => window.__kxRetryOffline(item!.id));
    }],
  ] as const) {
    test(`refuses to end a recording: ${way} ends and uploads it`, async ({ page, person, site }) => {
      await person.openInShell();
      await record(page, 2);
      await page.evaluate(() => {
        window.localShell.faults.stopRecording = 'reject';
        const shell = window.KestroNative!;
        const start = shell.startRecording!;
        // The shell takes no second recording while one runs. The way through the next recording
        // therefore works only if the page first ends the old one.
        shell.startRecording = async () => {
          if ((await shell.getRecordingStatus!())!.recording) throw new Error('already recording');
          return start();
        };
      });
      await control(page, 'mark').tap();
      await control(page, 'done').tap();
      await expect(page.getByText('录音还没有结束')).toBeVisible();
      // The new object also drops the refused stop: from here on the shell ends recordings again,
      // but uploads hang.
      await page.evaluate(() => (window.localShell.faults = { uploadRecording: 'hang' }));
      await page.evaluate(again);
      // The next recording must not wait for the upload of the last one.
      if (way === 'the next recording') await expect(control(page, 'done')).toBeVisible();
      await page.evaluate(() => (window.localShell.faults = {}));
      // The one tap on the mark button must arrive with the one record. A second upload would give
      // [1, 1], and a lost mark [0].
      await expect.poll(() => site.service.shownRecords(person.phone).map(({ metadata }) => metadata!.marks!.length)).toEqual([1]);
    });
  }

  test('has lost a recording: repeated commands end the next one once', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 1);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { stopRecording } = shell;
      // The first stop cancels the recording, puts a second version of itself in place and then
      // fails, so that no file exists. Only the stop of the next recording reaches the captured
      // original, and it holds its answer back until `make-file`.
      shell.stopRecording = async () => {
        await shell.cancelRecording!();
        shell.stopRecording = async () => {
          const info = await stopRecording!();
          performance.mark('stopped');
          await new Promise((resolve) => addEventListener('make-file', resolve));
          return info;
        };
        throw new Error('no file');
      };
    });
    await control(page, 'done').tap();
    await page.getByText('录音还没有结束').waitFor();
    await page.getByRole('button', { name: '关闭' }).tap();
    await record(page, 2);
    await control(page, 'done').tap();
    // The repeated command must come while the first stop is under way. Without this wait, it
    // could arrive before the shell has been asked to stop.
    await page.waitForFunction(() => performance.getEntriesByName('stopped').length > 0);
    await page.evaluate(() => window.__recActionHandler('finish'));
    await settle(page);
    await makeFile(page);
    // A second stop for the same recording could bring another record or the notice about a
    // refusal; the test wants neither.
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
    await expect(page.getByText('录音还没有结束')).toHaveCount(0);
  });

  test('is still saving the last recording: the next one starts when that is done', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 2);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { startRecording, stopRecording, listRecoverable, recoverRecording } = shell;
      // The wrappers below share this flag. It is true from the call of a stop until `make-file`,
      // and meanwhile starts fail and listed recordings appear as `finalizing`.
      let isBusy = false;
      shell.stopRecording = async () => {
        isBusy = true;
        const info = await stopRecording!();
        performance.mark('stopped');
        await new Promise((resolve) => addEventListener('make-file', resolve));
        isBusy = false;
        return info;
      };
      shell.listRecoverable = async () => {
        const { items } = (await listRecoverable!())!;
        return { items: items!.map((item) => (isBusy ? { ...item, state: 'finalizing' } : item)) };
      };
      // The mark records any attempt at a recovery, whether or not it succeeds.
      shell.recoverRecording = async (id) => {
        performance.mark('finished twice');
        return recoverRecording!(id);
      };
      shell.startRecording = async () => {
        if (isBusy) throw new Error('busy');
        // Refused attempts throw before this mark, so it counts accepted starts. The first
        // recording began before the wrapper was in place and isn't counted.
        performance.mark('started');
        return startRecording!();
      };
    });
    await control(page, 'done').tap();
    // The marks add up over the whole test: 1 stands for the first recording's stop, and 2,
    // further down, for the second one's.
    await page.waitForFunction(() => performance.getEntriesByName('stopped').length === 1);
    // The recovery must not finish a recording that is being saved already.
    await recover(page);
    expect(await page.evaluate(() => performance.getEntriesByName('finished twice').length)).toBe(0);
    const tapTooSoon = async () => {
      await page.locator('.phone-recbtn').tap();
      await expect(page.getByText('稍后自动开始')).toBeVisible();
    };
    await tapTooSoon();
    // The event lets the pending stop return and clears the flag. The waiting start then goes
    // through without another tap.
    await makeFile(page);
    await page.waitForFunction(() => window.__kx_app.recording);
    await reach(page, 2);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
    await control(page, 'done').tap();
    // A user who signs out before the recording can begin isn't recorded.
    await tapTooSoon();
    // `void` keeps `evaluate` from waiting for the sign-out, because the shell is still holding
    // back its answer to the stop.
    await page.evaluate(() => void window.KestroAuth.logout());
    await page.waitForFunction(() => performance.getEntriesByName('stopped').length === 2);
    await makeFile(page);
    // The second recording has been saved but stays on the device, since its user is gone. The
    // count of records below remains 1 for the same reason.
    await expect
      .poll(() => page.evaluate(async () => (await window.KestroNative!.listRecoverable!())!.items!.map(({ state }) => state)))
      .toEqual(['ready']);
    // Only the second recording was started through the wrapper. A count of 2 would mean that the
    // start requested before the sign-out was carried out after all.
    expect(await page.evaluate(() => performance.getEntriesByName('started').length)).toBe(1);
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  });

  test('is still saving the last recording: another tap asks before it cancels the next one', async ({ page, person }) => {
    await person.openInShell();
    await record(page, 1);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { startRecording } = shell;
      shell.startRecording = async () => {
        // One fault serves for both sides: while the stop hangs, starts are refused, and clearing
        // the faults releases both at once.
        if (window.localShell.faults.stopRecording) throw new Error('busy');
        return startRecording!();
      };
      window.localShell.faults.stopRecording = 'hang';
    });
    await control(page, 'done').tap();
    const button = page.locator('.phone-recbtn');
    const waits = page.getByText('稍后自动开始');
    await button.tap();
    await expect(waits).toBeVisible();
    // A tap during the wait opens a question instead of cancelling at once. To go on waiting must
    // leave both the message and `aria-busy` as they were.
    await button.tap();
    await page.getByRole('button', { name: '继续等待' }).tap();
    await expect(waits).toBeVisible();
    await expect(button).toHaveAttribute('aria-busy', 'true');
    await button.tap();
    await page.getByRole('button', { name: '不录了' }).tap();
    await expect(waits).toHaveCount(0);
    await button.tap();
    await expect(waits).toBeVisible();
    // This question is left unanswered while the shell becomes free, so the answer below comes
    // after the recording has begun.
    await button.tap();
    await page.evaluate(() => (window.localShell.faults = {}));
    await page.waitForFunction(() => window.__kx_app.recording);
    // The question stays open when the recording has started meanwhile.
    await page.getByRole('button', { name: '不录了' }).tap();
    await expect(page.getByText('录音已经开始')).toBeVisible();
  });

  // `savingMin` is how long the shell lists the old recording as `finalizing`, `busyMin` how long
  // it refuses a start, both in minutes after the load. In the first case both end at 2:00, and
  // the clock runs for 02:05. In the third, 05:05 is well before the 20 minutes are over, so the
  // page has to give up by itself. An empty `waits` means that the outcome must show without any
  // wait.
  for (const [what, savingMin, busyMin, refusal, waits, outcome] of [
    ['the next one begins afterwards', 2, 2, 'busy', '02:05', '录音中'],
    ['the next one begins once the page has had that finished', 0, 0, 'busy', '00:10', '录音中'],
    ['if it lists that for good, nothing begins by itself after a long call', 60, 20, 'busy', '05:05', '还不能开始录音'],
    ['a missing permission is reported at once', 2, 60, 'RECORD_AUDIO', '', '还不能使用麦克风'],
  ] as const) {
    test(`is saving a recording for an ended page: ${what}`, async ({ page, person }) => {
      // The clock must be installed before the page opens, because the limits below read
      // `performance.now()`, which then advances with `runFor`.
      await page.clock.install();
      await person.putInShell();
      await page.addInitScript(([saving, busy, message]) => addEventListener('DOMContentLoaded', () => {
        const shell = window.KestroNative!;
        const { startRecording, listRecoverable } = shell;
        // With 0 minutes this is never true, so in the second case nothing but `isStuck` blocks
        // the recorder.
        const isBefore = (minutes: number) => performance.now() < minutes * 60_000;
        // It was killed, too: only the page's recovery ends the saving.
        let isStuck = saving === 0;
        if (isStuck) localStorage.setItem('kx_native_recordings', '{"old":{"clientRef":"old"}}');
        shell.startRecording = async () => (isStuck || isBefore(busy) ? Promise.reject(new Error(message)) : startRecording!());
        // The first call ends the stuck state, which frees both the start and the list. In the
        // cases with a time limit, a recovery is refused throughout.
        shell.recoverRecording = async () => {
          if (!isStuck) throw new Error('busy');
          isStuck = false;
          return { id: 'old', durationSec: 60 };
        };
        shell.listRecoverable = async () => (isStuck || isBefore(saving) ? { items: [{ id: 'old', state: 'finalizing' }] } : listRecoverable!());
      }), [savingMin, busyMin, refusal] as const);
      await person.open('/odalen/app/?embed=android');
      await page.locator('.phone-recbtn').tap();
      if (waits) {
        await expect(page.getByText('稍后自动开始')).toBeVisible();
        await page.clock.runFor(waits);
      }
      await expect(page.getByText(outcome, { exact: true })).toBeVisible();
      // Where a recording has begun, the test ends here. The rest is for the cases in which none
      // may begin.
      if (outcome === '录音中') return;
      // In the third case this brings the clock to about 25 minutes, past the 20 in which the
      // shell refuses. A start that was still waiting would now succeed and be noticed.
      await page.clock.runFor('20:00');
      expect(await page.evaluate(() => window.__kx_app.recording)).toBe(false);
    });
  }

  test('is uploading a recording that the user deletes: it is deleted when it has arrived', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 2);
    // One failed request is enough to put the recording in the queue with a row. The retry below
    // would get through if the shell didn't hold it.
    site.service.faults.add({ path: 'records', method: 'POST', times: 1, status: 502 });
    await control(page, 'done').tap();
    await expect(rows(page)).toContainText('等待上传');
    await page.evaluate(async () => {
      // The fault is set before the retry, so the upload is still on its way when the user removes
      // the recording.
      window.localShell.faults.uploadRecording = 'hang';
      void window.__kxRetryOffline((await window.__kxOfflineSummary()).items[0]!.id);
    });
    await rows(page).getByRole('button', { name: '管理' }).tap();
    await page.getByRole('button', { name: '移出队列' }).tap();
    await rows(page).getByRole('button', { name: '删除本机录音' }).tap();
    await page.getByRole('button', { name: '确认删除' }).tap();
    await expect(rows(page)).toHaveCount(0);
    // The wait is set up before the upload is released; otherwise the request to delete could pass
    // before anyone listens.
    const deletion = page.waitForRequest((request) => request.method() === 'DELETE');
    await page.evaluate(() => (window.localShell.faults = {}));
    // The service shows 0 records before the upload arrives as well, so the count below means
    // something only after this request.
    await deletion;
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(0);
    await expect(page.getByText('还没有录音')).toBeVisible();
  });

  test('records for an ended page: closing the notice does not end a newer recording', async ({ page, person }) => {
    // The older interface reports nine seconds of a running recording, which brings up the notice
    // although the shell is free to start another.
    await page.addInitScript(() =>
      addEventListener('DOMContentLoaded', () => (window.AndroidNative!.getCurrentLevel = () => '{"recording":true,"durSec":9}')),
    );
    await person.openInShell();
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await page.evaluate(() => document.querySelector<HTMLElement>('.phone-recbtn')!.click());
    await page.waitForFunction(() => window.__kx_app.recording);
    // By now a newer recording runs. Closing the notice must not send it the stop that was meant
    // for the old one.
    await page.getByRole('button', { name: '关闭' }).tap();
    await settle(page);
    expect((await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.recording).toBe(true);
  });

  test('refuses to cancel and to end a recording: the notice returns until it has ended', async ({ page, person }) => {
    await page.clock.install();
    await person.openInShell();
    await record(page, 1);
    // The check after the start must be over: it would find this page's recording.
    await page.clock.runFor(5000);
    await page.evaluate(() => {
      // With this method and the stop both refusing, the page can't get rid of the recording,
      // whichever way it tries.
      window.KestroNative!.cancelRecording = () => Promise.reject(new Error('busy'));
      window.localShell.faults.stopRecording = 'reject';
      // Only scripts outside the bundle show this control.
      const cancel = document.querySelector<HTMLElement>('[data-kx-rec-act="done"]')!.cloneNode() as HTMLElement;
      // `cloneNode` copies attributes but no listeners. The click therefore has to be handled
      // higher up in the document, which is why the clone is attached before it is clicked.
      cancel.dataset.kxRecAct = 'cancel';
      document.body.append(cancel);
      cancel.click();
      cancel.remove();
    });
    await page.getByRole('button', { name: '放弃录音' }).tap();
    const notice = page.getByText('上次录音未结束');
    // Each attempt moves the page's clock by five seconds and then gives the notice half a second
    // of real time to appear.
    const noticeReturns = () => expect(async () => {
      await page.clock.runFor(5000);
      await expect(notice).toBeVisible({ timeout: 500 });
    }).toPass();
    await noticeReturns();
    // Another notice replaces it.
    await page.evaluate(() => window.kxShowError('network'));
    await page.getByRole('button', { name: '关闭' }).tap();
    // In the first round the stop is refused once more, so the notice must come back at the start
    // of the second. With `undefined` the fault is gone, and closing the notice really ends the
    // recording.
    for (const fault of ['reject', undefined] as const) {
      await noticeReturns();
      await page.evaluate((stopRecording) => (window.localShell.faults = { stopRecording }), fault);
      await page.getByRole('button', { name: '关闭' }).tap();
      await expect(notice).toHaveCount(0);
    }
    await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.recording).toBe(false);
  });

  // These functions run in the test and get the page, so they can use its locators, which code
  // inside the page can't.
  for (const [way, goOn] of [
    ['the notice', (page: Page) => page.getByRole('button', { name: '继续录音' }).tap()],
    ['the record button', (page: Page) => page.evaluate(() => document.querySelector<HTMLElement>('.phone-recbtn')!.click())],
    ['the notification', (page: Page) => page.evaluate(() => window.__recActionHandler('pause'))],
  ] as const) {
    test(`records for an ended page, and is paused: ${way} goes on with that recording`, async ({ page, person, site }) => {
      await person.putInShell();
      await page.addInitScript(leaveRecording);
      await page.addInitScript(() => {
        const shell = window.KestroNative!;
        const start = shell.startRecording!;
        // Since a second start is refused, the record button can't get by with a new recording: it
        // has to take over the old one.
        shell.startRecording = async () => ((await shell.getRecordingStatus!())!.recording ? Promise.reject(new Error('busy')) : start());
      });
      await person.open('/odalen/app/?embed=android');
      await expect(page.getByText('上次录音未结束')).toBeVisible();
      // This comes before the pause, as a paused recording would not grow to the length needed.
      await enoughRecorded(page);
      await page.evaluate(() => window.KestroNative!.pauseRecording!());
      await goOn(page);
      await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.paused).toBe(false);
      // The clock shows the whole recording.
      await reach(page, 3);
      await page.evaluate(() => window.__recActionHandler('mark'));
      await page.evaluate(() => window.__recActionHandler('finish'));
      await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
      const [{ metadata, duration_sec }] = site.service.shownRecords(person.phone) as [Recording];
      // The 0 comes from `leaveRecording` and the number from the mark set after going on. Both
      // together show that the page continued the stored entry instead of making a new one.
      expect(metadata).toMatchObject({ client_ref: 'its key', marks: [0, expect.any(Number)] });
      // More than 1.2 seconds were recorded before the pause and the clock has reached 3. A file
      // with just the part after the pause would have at most about 1.8 seconds.
      expect(duration_sec).toBeGreaterThan(2.5);
    });
  }

  test('records for an ended page, during a call: going on with it shows the pause, and how much is recorded', async ({ page, person }) => {
    await person.putInShell();
    await page.addInitScript(leaveRecording);
    await person.open('/odalen/app/?embed=android');
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await page.evaluate(() => {
      // The call takes the microphone away, and the refused resume keeps it away, so the page must
      // not claim to record when the user goes on.
      window.localShell.warn('AUDIO_FOCUS_LOST');
      window.localShell.faults.resumeRecording = 'refuse';
    });
    // The user decides after the call has begun.
    await page.waitForTimeout(3000);
    await page.getByRole('button', { name: '继续录音' }).tap();
    await expect(control(page, 'pause')).toHaveText(/继续/);
    const { session } = (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!;
    // The last two characters are the seconds, so `00:04` gives 4. This holds for recordings
    // shorter than a minute.
    const shown = Number((await page.locator('.phone-rectimer').textContent())!.slice(-2));
    // The clock shows whole seconds, and it is read a moment after the shell's status, so the two
    // can't agree exactly.
    expect(Math.abs(shown - session!.durationSec!)).toBeLessThan(1.5);
  });

  test('records for an ended page: the buttons pressed in its notification are carried out in turn, and no notice asks about it', async ({
    page, person, site,
  }) => {
    await person.putInShell();
    await page.addInitScript(leaveRecording);
    await person.open('/odalen/app/?embed=android');
    const notice = page.getByText('上次录音未结束');
    await expect(notice).toBeVisible();
    await enoughRecorded(page);
    // `forEach` makes both calls without waiting, so `finish` arrives while `pause` may still be
    // unanswered. Carried out in turn, they still leave one upload.
    await page.evaluate(() => ['pause', 'finish'].forEach(window.__recActionHandler));
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
    await expect(notice).toHaveCount(0);
  });

  test('records for an ended page, and stops by itself: the notice says so, and the recording is uploaded', async ({ page, person, site }) => {
    await person.putInShell();
    await page.addInitScript(leaveRecording);
    await person.open('/odalen/app/?embed=android');
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await enoughRecorded(page);
    // The recorder goes away while the notice is open, so the button below offers to go on with
    // something that has already stopped.
    await page.evaluate(() => window.localShell.loseRecorder());
    await page.getByRole('button', { name: '继续录音' }).tap();
    await expect(page.getByText('会议还在进行请重新开始录音')).toBeVisible();
    await recover(page);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('records for an ended page of another user: that recording ends, and waits for its owner', async ({ page, person, site }) => {
    await person.putInShell();
    // The second number differs from the first in its first three digits alone. That makes it
    // another account only as long as the person's own number doesn't begin with 139.
    const owner = `139${person.phone.slice(3)}`;
    await page.addInitScript(leaveRecording, site.service.store.account(owner).user.id);
    await person.open('/odalen/app/?embed=android');
    // `ready` shows that the page has ended the recording although it belongs to someone else, and
    // that the shell has saved it.
    await expect
      .poll(() => page.evaluate(async () => (await window.KestroNative!.listRecoverable!())!.items?.map(({ state }) => state)))
      .toEqual(['ready']);
    await recover(page);
    await settle(page);
    await expect(page.getByText('上次录音未结束')).toHaveCount(0);
    await expect(rows(page)).toHaveCount(0);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    // Signing in as the owner brings the recording into the queue, and as one that may be
    // uploaded: `failed` is false.
    await page.evaluate((phone) => window.KestroAuth.verifySms(phone, '123456'), owner);
    await expect.poll(async () => (await waiting(page)).map(({ failed }) => failed)).toEqual([false]);
  });

  test('records for an ended page: after the notice is closed, only the user can upload it', async ({ page, person, site }) => {
    await person.putInShell();
    // Shells on iPhones lack this older interface.
    await page.addInitScript(() => delete window.AndroidNative);
    await page.addInitScript(leaveRecording);
    await person.open('/odalen/app/?embed=android');
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await enoughRecorded(page);
    await page.getByRole('button', { name: '关闭' }).tap();
    await expect(rows(page)).toContainText('没有上传 · 原音仍在本机');
    await recover(page);
    // The user's decision must outlast the page. After the reload, the flag in `leaveRecording`
    // keeps a second recording from starting and confusing the result.
    await page.reload();
    await recover(page);
    await settle(page);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await rows(page).getByRole('button', { name: '重试' }).tap();
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('records for an ended page, and the app is closed while it saves a recording that the user has stopped: only the user can upload it', async ({
    page, person, site,
  }) => {
    await person.putInShell();
    await page.addInitScript(leaveRecording);
    await person.open('/odalen/app/?embed=android');
    await expect(page.getByText('上次录音未结束')).toBeVisible();
    await enoughRecorded(page);
    // The stop stays unanswered until the reload, so the page must have stored the decision before
    // the shell confirmed anything.
    await page.evaluate(() => (window.localShell.faults.stopRecording = 'hang'));
    await page.getByRole('button', { name: '关闭' }).tap();
    await page.reload();
    await recover(page);
    await expect(rows(page)).toContainText('没有上传 · 原音仍在本机');
    // The recovery after the reload finds a recording that could be uploaded, yet it must leave
    // that to the button in the row.
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await rows(page).getByRole('button', { name: '重试' }).tap();
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('records for an ended page: after its end in the notification, no notice asks about it', async ({ page, person }) => {
    await page.clock.install();
    await person.putInShell();
    await page.addInitScript(() => {
      // The button was pressed twice before the page had started.
      window.__recActionPending = ['finish', 'finish'];
      const shell = window.KestroNative!;
      // Saving a long meeting takes the shell longer than this test.
      shell.stopRecording = () => {
        shell.stopRecording = () => Promise.reject(new Error('not recording'));
        return new Promise(() => undefined);
      };
      // The status and the older interface both go on reporting a recording, just what would
      // normally bring up the notice about an ended page.
      shell.getRecordingStatus = async () => ({ recording: true });
      localStorage.setItem('kx_native_recordings', '{"long":{"clientRef":"long"}}');
      shell.listRecoverable = async () => ({ items: [{ id: 'long', state: 'finalizing' }] });
      window.AndroidNative!.getCurrentLevel = () => '{"recording":true,"durSec":3600}';
    });
    await person.open('/odalen/app/?embed=android');
    // An array of one pattern demands exactly one row, so the two presses must not produce two.
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    // A little after its start, the page checks whether the shell still records.
    await page.clock.runFor(5000);
    await settle(page);
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    await expect(page.getByText(/上次录音未结束|录音还没有结束/)).toHaveCount(0);
  });

  test('records for an ended page: saving a long meeting may take minutes', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    // The recording is left only after the page has set up its recovery, so it doesn't exist yet
    // during that part of the start.
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.evaluate(leaveRecording);
    await enoughRecorded(page);
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { stopRecording, getRecordingStatus } = shell;
      // The page now sees a recording of two hours. `enoughRecorded` had to run before this,
      // because it reads the same duration.
      shell.getRecordingStatus = async () => ({ ...(await getRecordingStatus!()), session: { durationSec: 7200 } });
      shell.stopRecording = async () => {
        // The five minutes count from the command, as the timer is set before the real stop is
        // called.
        const saved = new Promise((resolve) => setTimeout(resolve, 300_000));
        const info = await stopRecording!();
        await saved;
        return info;
      };
    });
    await page.evaluate(() => window.__recActionHandler('finish'));
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    // Four minutes are within the five that the shell needs: the row must stay, without an error
    // or an upload. The further 01:10 leads to 5:10, past the answer.
    await page.clock.runFor('04:00');
    await recover(page);
    await expect(rows(page)).toHaveText([/原音已存本机/]);
    await expect(page.getByText('录音还没有结束')).toHaveCount(0);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await page.clock.runFor('01:10');
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('is saving an interrupted recording while another one runs: the list has one row, without buttons', async ({ page, person }) => {
    await person.putInShell();
    await page.addInitScript(() => {
      const startedAt = Date.now() - 3_600_000;
      localStorage.setItem('kx_native_recordings', '{"killed":{"clientRef":"its key"}}');
      window.KestroNative!.listRecoverable = async () => {
        // The running recording is listed as soon as the page knows its id, so that the shell
        // reports two while the list may show one.
        const { _nativeId: running } = window.__kx_app;
        return {
          items: [
            { id: 'killed', state: 'interrupted', startedAt },
            ...(running ? [{ id: running, state: 'recording' as const, startedAt }] : []),
          ],
        };
      };
      // The recovery never answers, which keeps the interrupted recording in the state of being
      // saved for the whole test.
      window.KestroNative!.recoverRecording = () => new Promise(() => undefined);
    });
    await person.open('/odalen/app/?embed=android');
    await expect(rows(page)).toContainText('上传中 · 原音已存本机');
    await record(page, 1);
    await page.evaluate(() => window.__kx_app._switchTo('rec'));
    await settle(page);
    await expect(rows(page)).toHaveCount(1);
    await expect(rows(page).getByRole('button')).toHaveCount(0);
  });

  for (const way of ['stopped', 'still running'] as const) {
    test(`has the recording of a signed-out user, ${way} at the sign-out: the next user has no row for it`, async ({ page, person }) => {
      await person.openInShell();
      await record(page, 2);
      await page.evaluate(() => (window.localShell.faults.stopRecording = 'hang'));
      if (way === 'stopped') await control(page, 'done').tap();
      // `evaluate` waits for the promise that a call returns. The sign-out must therefore finish
      // although the shell never answers the stop.
      await page.evaluate(() => window.KestroAuth.logout());
      await page.evaluate((phone) => window.KestroAuth.verifySms(phone, '123456'), `139${person.phone.slice(3)}`);
      await page.evaluate(() => window.__kx_app.loadList());
      // The message about an empty list appears first, so the missing row isn't just a list that
      // hasn't been drawn yet.
      await expect(page.getByText('还没有录音')).toBeVisible();
      await expect(rows(page)).toHaveCount(0);
    });
  }

  test('lists a recording without an id: only the others are uploaded', async ({ page, person }) => {
    await person.putInShell();
    await page.addInitScript(() => {
      localStorage.setItem('kx_native_recordings', '{"known":{"clientRef":"its key"}}');
      const shell = window.KestroNative!;
      const ready = { state: 'ready' as const, durationSec: 30, sizeBytes: 90_000 };
      // The casts let through what the types forbid: an empty entry and one without an id. Neither
      // may keep the third from being handled.
      shell.listRecoverable = async () => ({ items: [null as never, ready as typeof ready & { id: string }, { id: 'known', ...ready }] });
      // A failed upload leaves the recording in the queue, where the test can look at it.
      shell.uploadRecording = async () => ({ ok: false, status: 0, body: '' });
    });
    await person.open('/odalen/app/?embed=android');
    await recover(page);
    await expect.poll(async () => (await waiting(page)).map(({ nativeId }) => nativeId)).toContain('known');
    expect(await waiting(page)).toHaveLength(1);
  });

  test('heard nothing: the recording gets a row in the list', async ({ page, person }) => {
    await person.openInShell();
    await record(page, 2);
    await page.evaluate(() => {
      const stop = window.KestroNative!.stopRecording!;
      window.KestroNative!.stopRecording = async () => {
        await new Promise((resolve) => setTimeout(resolve, 1000));
        // Only the flag is added; the rest of the answer is real, so the row stands for a
        // recording that the shell has kept.
        return { ...(await stop()), isSilent: true };
      };
    });
    await control(page, 'done').tap();
    await expect(page.getByText('暂时没有听清')).toBeVisible();
    await expect(rows(page)).toHaveCount(1);
  });

  test('never answers: a start is given up, and an upload is repeated', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await page.evaluate(() => (window.localShell.faults.startRecording = 'hang'));
    await page.locator('.phone-recbtn').tap();
    // After 31 seconds on the page's clock, the unanswered start must count as failed.
    await page.clock.runFor('00:31');
    await expect(page.getByText('还不能开始录音')).toBeVisible();
    await page.getByRole('button', { name: '关闭' }).tap();
    // The late start is cancelled. Before that, the shell has no recording either.
    await page.evaluate(() => {
      const shell = window.KestroNative!;
      const { cancelRecording } = shell;
      // The wrapper has to be in place before the faults are cleared below, since that is what
      // lets the late start through. The attribute on the root element tells the test that the
      // cancel has finished.
      shell.cancelRecording = async () => {
        await cancelRecording!();
        document.documentElement.dataset.lateStart = 'cancelled';
      };
      window.localShell.faults = {};
    });
    await expect(page.locator('[data-late-start=cancelled]')).toBeAttached();
    await expect.poll(async () => (await page.evaluate(() => window.KestroNative!.getRecordingStatus!()))!.recording).toBe(false);

    await record(page, 2);
    await page.evaluate(() => {
      window.localShell.faults.uploadRecording = 'hang';
      // The list hangs as well, so the page can't learn from it what became of the recording.
      window.KestroNative!.listRecoverable = () => new Promise(() => undefined);
    });
    await control(page, 'done').tap();
    // Small steps: between them the page does work that doesn't depend on its clock.
    await expect(async () => {
      await page.clock.runFor('01:00');
      await expect(rows(page)).toContainText('等待上传', { timeout: 500 });
    }).toPass();
    await page.evaluate(() => (window.localShell.faults = {}));
    await expect(async () => {
      await page.clock.runFor('01:00');
      expect(await waiting(page)).toEqual([]);
    }).toPass();
    // The upload that was given up and its repeat belong to one recording and must leave one
    // record.
    expect(site.service.shownRecords(person.phone)).toHaveLength(1);
  });

  test('records for an ended page: interrupted recordings wait until it has ended', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await record(page, 2);
    // The reload cuts off the page's recording, and the next line starts another one directly in
    // the shell, which this page didn't ask for.
    await page.reload();
    await page.evaluate(() => window.KestroNative!.startRecording!());
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.clock.runFor(20_000);
    await settle(page);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    // Once the running recording is cancelled, just the interrupted one is left, so a single
    // record is expected.
    await page.evaluate(() => void window.KestroNative!.cancelRecording!());
    await expect(async () => {
      await page.clock.runFor(5000);
      expect(site.service.shownRecords(person.phone)).toHaveLength(1);
    }).toPass();
  });

  test('is still saving the recording of an ended page: it is uploaded when that is done', async ({ page, person, site }) => {
    await page.clock.install();
    await person.openInShell();
    await record(page, 2);
    // Registered after the first load, the script changes nothing for the recording above and
    // takes effect with the reload.
    await page.addInitScript(() => {
      const shell = window.KestroNative!;
      const { listRecoverable, recoverRecording } = shell;
      let isBusy = true;
      addEventListener('saved', () => (isBusy = false));
      shell.listRecoverable = async () => ({
        items: (await listRecoverable!())!.items!.map((item) => ({ ...item, state: isBusy ? 'finalizing' : 'ready', peakAbs: 9000 })),
      });
      // An early recovery is refused, so the page has to try again later instead of treating the
      // recording as lost.
      shell.recoverRecording = (id) => (isBusy ? Promise.reject(new Error('busy')) : recoverRecording!(id));
    });
    await page.reload();
    await page.waitForFunction(() => '__kxAutoFinalizeRecoverable' in window);
    await page.clock.runFor('00:40');
    await settle(page);
    expect(site.service.shownRecords(person.phone)).toHaveLength(0);
    await page.evaluate(() => dispatchEvent(new Event('saved')));
    // The page gets no message from the shell that the saving is done. It has to look again by
    // itself within these 15 seconds.
    await page.clock.runFor('00:15');
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });

  test('has the recording of a killed page: only its owner gets it', async ({ page, person, site }) => {
    await person.openInShell();
    await record(page, 2);
    const next = `139${person.phone.slice(3)}`;
    const signIn = (phone: string) => page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
    // The shell answers without a list until the next user has signed in.
    await page.addInitScript(
      () =>
        (window.KestroNative!.listRecoverable = ((list) => async () => (localStorage.getItem('quiet') ? undefined : list()))(
          window.KestroNative!.listRecoverable!,
        )),
    );
    // The entry is in `localStorage` because it must still be there after the reload, when the
    // wrapper first reads it. The wrapper checks it at each call, so removing it brings the list
    // back without another load.
    await page.evaluate(() => localStorage.setItem('quiet', '1'));
    await page.reload();
    await signIn(next);
    await page.evaluate(() => localStorage.removeItem('quiet'));
    // The list now appears for the first time, with the wrong user signed in. The page must not
    // take the current user for the owner.
    await recover(page);
    await settle(page);
    expect(site.service.shownRecords(next)).toHaveLength(0);
    await expect(rows(page)).toHaveCount(0);
    // With the owner back, the same recovery uploads the recording, so it was kept for that user
    // and not dropped.
    await signIn(person.phone);
    await recover(page);
    await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  });
});
