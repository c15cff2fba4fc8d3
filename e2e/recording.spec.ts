/*
 * Makes recordings in the app and follows their sound through pauses, lost microphones, network
 * failures, full disks, sign-outs and crashes to the upload, comparing what the screen says with
 * what the test service received. Failures come from patched browser APIs in the page or from
 * faults added to the service. A patch that the app must meet from its start is registered as an
 * init script before opening; one made later by evaluate is gone after a reload. Functions handed
 * to evaluate run in the page and can't use variables of this module, so they get what they need
 * as an argument.
 */
import type { Page } from '@playwright/test';
import { silence } from '../local/service/silence';
import { listen } from './listener';
import { control, reach, record, recover, rows } from './recorder';
import { refusal } from './refusal';
import { expect, test } from './site';
import { lengthOf, soundsOf } from './sound';
import { gate, settle } from './timing';

// Holds for the tests of this file unless one sets its own limit, as the quick taps do with 180
// seconds.
test.setTimeout(60_000);

/** Uploads the waiting recording now, without the pause after a failure. */
async function sendQueued(page: Page): Promise<void> {
  // Done returns before the recording is in the queue, so wait for the one item: the next line
  // takes the first and would fail on an empty queue.
  await expect.poll(() => page.evaluate(async () => (await window.__kxOfflineSummary()).items.length)).toBe(1);
  await page.evaluate(async () => window.__kxRetryOffline((await window.__kxOfflineSummary()).items[0]!.id));
}

test('an uploaded recording has its marks, its transcript, and its length without the pause', async ({ page, person, site }) => {
  await page.clock.install();
  await person.open();
  // Taken in the test's own process, whose clock isn't the faked one: the 20 seconds that the page
  // skips during the pause don't count here.
  const started = Date.now();
  await record(page, 2);
  // On a busy machine, the captions start much later than the recording.
  await expect(page.locator('#kxStreamText')).toContainText('这是');
  await control(page, 'mark').tap();
  await expect(page.getByText(/已标记 00:\d\d/)).toBeVisible();
  await control(page, 'pause').tap();
  const pausedAt = Date.now();
  // Makes a counted pause visible. If four real seconds lie between start and pause, the length
  // must stay below 4, but with the pause it would be about 24.
  await page.clock.runFor(20_000);
  await control(page, 'done').tap();
  await expect(page.locator('[data-proto-state="rec"]')).toBeVisible();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  const [arrived] = site.service.shownRecords(person.phone);
  expect(arrived!.metadata!.marks).toHaveLength(1);
  // A recording sent right after Done carries no such time, unlike the one recovered after a crash
  // further down.
  expect(arrived!.metadata).not.toHaveProperty('recorded_at');
  expect(site.service.store.account(person.phone).records[0]!.final.transcript).toContain('示例转写');
  expect(arrived!.duration_sec).toBeGreaterThan(2);
  expect(arrived!.duration_sec).toBeLessThan((pausedAt - started) / 1000);
});

test('after an hour, the clocks of a recording read the same, and its marks and warnings count on in minutes', async ({ page, person }) => {
  await page.clock.install();
  await person.open();
  await record(page, 1);
  await page.clock.fastForward(3_600_000);
  // Accepts the bare clock and the one with a label before it. The open last digits leave room for
  // up to ten minutes beyond the hour.
  const clock = /^(正在录音 · )?01:0\d:\d\d$/;
  for (const place of ['.phone-rectimer', '#kxRecSticky .timer', '#kxRecLabel']) await expect(page.locator(place)).toHaveText(clock);
  await control(page, 'mark').tap();
  // Marks don't switch to hours: one hour and two seconds read 60:02, not 01:00:02.
  await expect(page.getByText(/^已标记 6\d:\d\d$/)).toBeVisible();
  await page.evaluate(() => dispatchEvent(new CustomEvent('kestro-native-warning', { detail: { message: '来电中' } })));
  await expect(page.getByText(/^来电中 · 已保存至 6\d:\d\d$/)).toBeVisible();
});

test('after the microphone is lost, Done uploads the sound until then', async ({ page, person, site }) => {
  await page.addInitScript(() => {
    // Bound to its object, because getUserMedia fails when it is called detached from it. The same
    // holds for the other replacements below.
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const microphone = await open(wanted);
      // Stopping the tracks from a script fires no "ended" on them, so the page can't learn of the
      // loss from that event.
      addEventListener('pull-the-plug', () => microphone.getTracks().forEach((track) => track.stop()));
      return microphone;
    };
  });
  await page.clock.install();
  await person.open();
  const started = Date.now();
  await record(page, 2);
  await page.evaluate(() => dispatchEvent(new Event('pull-the-plug')));
  await expect(page.getByText('录音中断，请检查麦克风权限')).toBeVisible();
  const endedAt = Date.now();
  await page.clock.runFor(20_000);
  await settle(page);
  // Losing the microphone must not upload anything by itself, even 20 seconds later: the user
  // decides with Done.
  expect(site.service.shownRecords(person.phone)).toHaveLength(0);
  await control(page, 'done').tap();
  // Until the record arrives, the length is undefined, which fails the comparison and keeps the
  // poll going. The bound also excludes the 20 seconds after the loss.
  await expect.poll(() => site.service.shownRecords(person.phone)[0]?.duration_sec).toBeLessThan((endedAt - started) / 1000);
});

test('a microphone in use by a phone call is reported as in use, not as forbidden', async ({ page, person }) => {
  await page.addInitScript(() => {
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    let inCall = true;
    addEventListener('hung-up', () => (inCall = false));
    // Browsers reject with NotReadableError when the device can't be opened, and with
    // NotAllowedError when the user refuses. The page must tell the two apart by this name.
    navigator.mediaDevices.getUserMedia = async (wanted) =>
      inCall ? Promise.reject(new DOMException('in use', 'NotReadableError')) : open(wanted);
  });
  await page.clock.install();
  await person.open();
  await page.locator('.phone-recbtn').tap();
  await expect(page.getByText('麦克风可能正被其他应用占用')).toBeVisible();
  await page.getByRole('button', { name: '关闭' }).tap();
  await page.evaluate(() => dispatchEvent(new Event('hung-up')));
  // A sooner tap would be ignored as the second one of a double tap.
  await page.clock.runFor(400);
  await record(page, 1);
});

test('the clock of a recording starts with its sound, even if the recorder starts late', async ({ page, person, site }) => {
  await page.addInitScript(() => {
    const { start } = MediaRecorder.prototype;
    // A function and not an arrow, so that "this" is the recorder; the arrow inside keeps it until
    // the event comes.
    MediaRecorder.prototype.start = function (slice) {
      // Tells the test that start was called. An event "sound" sent before that would find no
      // listener, and the recorder would never start.
      document.documentElement.dataset.recorder = 'starting';
      addEventListener('sound', () => start.call(this, slice), { once: true });
    };
  });
  await page.clock.install();
  await person.open();
  await page.locator('.phone-recbtn').tap();
  await expect(page.locator('[data-recorder=starting]')).toBeAttached();
  // If the clock ran from the tap and not from the sound, the reported length would be about 1.5
  // seconds too long, more than the 0.7 allowed below.
  await page.clock.runFor(1500);
  await expect(page.getByText('录音中', { exact: true })).toBeHidden();
  await page.evaluate(() => dispatchEvent(new Event('sound')));
  await reach(page, 3);
  await control(page, 'done').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  const recorded = await lengthOf(page, soundsOf(site.service, person.phone)[0]!);
  expect(Math.abs(site.service.shownRecords(person.phone)[0]!.duration_sec! - recorded)).toBeLessThan(0.7);
});

test('a due reload of the page waits for the answer to the microphone prompt', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => {
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    // One promise for the whole page: the request hangs until the event, then goes on to the real
    // microphone.
    const granted = new Promise((resolve) => addEventListener('granted', resolve));
    navigator.mediaDevices.getUserMedia = (wanted) => granted.then(() => ask(wanted));
  });
  await page.locator('.phone-recbtn').tap();
  // Browsers send this event only to other pages of the site, so it is made by hand, as if another
  // tab had changed the user.
  await page.evaluate(() => window.dispatchEvent(new StorageEvent('storage', { key: 'kestro_user', newValue: '{"id":"other"}' })));
  await settle(page);
  await page.evaluate(() => dispatchEvent(new Event('granted')));
  // A reload in between would have dropped the pending request along with the tap, and no Done
  // button would appear.
  await expect(control(page, 'done')).toBeVisible();
});

test('while the browser doesn’t answer the request for the microphone, the page says that it waits for permission', async ({ page, person }) => {
  const heard = await listen(page);
  await page.clock.install();
  await person.open();
  await page.evaluate(() => {
    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      // Whichever event comes first settles the request, and its type decides between the real
      // microphone and a refusal. Each call waits anew, so the loop below can refuse first and
      // grant afterwards.
      const { type } = await new Promise<Event>((resolve) => ['granted', 'refused'].forEach((answer) => addEventListener(answer, resolve)));
      return type === 'granted' ? ask(wanted) : Promise.reject(new DOMException('refused', 'NotAllowedError'));
    };
  });
  const label = page.locator('#kxRecLabel');
  for (const [answer, then] of [['refused', /^开始录音$/], ['granted', /^正在录音/]] as const) {
    await page.locator('.phone-recbtn').tap();
    // The hint isn't expected at once, but after the request has been open for 3.5 seconds of page
    // time.
    await page.clock.runFor(3500);
    await expect(label).toHaveText('等待麦克风权限');
    await page.evaluate((type) => dispatchEvent(new Event(type)), answer);
    await expect(label).toHaveText(then);
    if (answer === 'refused') await page.getByRole('button', { name: '关闭' }).tap();
    await page.clock.runFor(400);
  }
  expect((await heard()).said).toContain('等待麦克风权限');
});

for (const [where, open] of [['browser', 'open'], ['shell', 'openInShell']] as const) {
  test(`signing out during the microphone prompt cancels the recording (${where})`, async ({ page, person }) => {
    await person[open]();
    await page.evaluate(() => {
      const { mediaDevices } = navigator;
      const ask = mediaDevices.getUserMedia.bind(mediaDevices);
      const granted = new Promise((resolve) => addEventListener('granted', resolve));
      mediaDevices.getUserMedia = async (wanted) => {
        // Creates the property without a value: its mere presence tells the test that the page has
        // asked, while the stream is still to come.
        Object.assign(window, { microphone: undefined });
        await granted;
        const microphone = await ask(wanted);
        Object.assign(window, { microphone });
        return microphone;
      };
    });
    await page.locator('.phone-recbtn').tap();
    // A user who signs out before the prompt isn't asked at all.
    await page.waitForFunction(() => 'microphone' in window);
    await page.evaluate(() => window.KestroAuth.logout());
    await page.evaluate(() => dispatchEvent(new Event('granted')));
    // Undefined until the microphone is granted, then "live" or "ended".
    const trackState = () => page.evaluate(() => (window as { microphone?: MediaStream }).microphone?.getTracks()[0]!.readyState);
    // The stream arrives after the sign-out, when no recording wants it any more. If the page
    // didn't stop it, the microphone would stay on.
    await expect.poll(trackState).toBe('ended');
    expect(await page.evaluate(() => window.__kx_app.recording)).toBe(false);
  });
}

test('an amplified recording starts even if the amplifier’s code never loads', async ({ page, person }) => {
  await person.open();
  await page.evaluate(() => {
    localStorage.setItem('kx_raw_capture', '1');
    // A promise that never settles, as with a download that hangs. A start that waited for it
    // without limit would never record.
    AudioWorklet.prototype.addModule = () => new Promise(() => undefined);
  });
  await record(page, 1);
});

for (const [name, raw] of [['the level of a recording', '0'], ['an amplified recording', '1']] as const) {
  test(`${name} goes on after the system has suspended the sound, until the end`, async ({ page, person }) => {
    await page.addInitScript((flag) => {
      localStorage.setItem('kx_raw_capture', flag);
      const contexts: AudioContext[] = [];
      // The class to extend is evaluated before the assignment, so this extends the browser's own
      // AudioContext and not itself. Instances are collected to be inspected and suspended later.
      window.AudioContext = class extends AudioContext {
        constructor(options?: AudioContextOptions) {
          super(options);
          contexts.push(this);
        }
      };
      Object.assign(window, { contexts });
    }, raw);
    await person.open();
    await record(page, 1);
    // A handle refers to the live array in the page, so later looks see the current states and not
    // a copy.
    const contexts = await page.evaluateHandle(() => (window as unknown as { contexts: AudioContext[] }).contexts);
    const states = () => contexts.evaluate((all) => all.map(({ state }) => state));
    await expect.poll(states).toEqual(['running', 'running']);
    // Suspends both at once, in place of the system. Nothing in the test resumes them, so
    // "running" in the next line is the page's doing.
    await contexts.evaluate((all) => Promise.all(all.map((context) => context.suspend())));
    await expect.poll(states).toEqual(['running', 'running']);
    await control(page, 'done').tap();
    await expect.poll(states).toEqual(['closed', 'closed']);
  });
}

test.describe('a recording is uploaded completely and once after a network failure', () => {
  // "offline" cuts off the whole browser context and "gateway" answers 429 with a body that isn't
  // JSON. The other two are passed to the service as the part of the exchange to drop.
  type Cut = 'offline' | 'request' | 'reply' | 'gateway';
  const failures: [name: string, cut: Cut, when: 'before' | 'recording' | 'done'][] = [
    ['before the start', 'offline', 'before'],
    ['while recording', 'offline', 'recording'],
    ['during the upload', 'request', 'done'],
    ['after the upload, before the reply', 'reply', 'done'],
    ['at a gateway that throttles', 'gateway', 'done'],
  ];
  for (const [name, cut, when] of failures) {
    test(name, async ({ page, person, site, context }) => {
      const lose = async () => {
        if (cut === 'offline') await context.setOffline(true);
        else if (cut === 'gateway') site.service.faults.add({ path: 'records', method: 'POST', status: 429, body: '<html>' });
        else site.service.faults.add({ path: 'records', method: 'POST', drop: cut });
      };
      await person.open();
      // Let the page finish loading first, or going offline could break the app itself instead of
      // the recording.
      await page.waitForLoadState('networkidle');
      if (when === 'before') await lose();
      await record(page, 1);
      if (when === 'recording') await lose();
      await reach(page, 3);
      if (when === 'done') await lose();
      await control(page, 'done').tap();
      await expect(page.getByText('网络不稳 · 原音已存本机')).toBeVisible();
      // The network must be back and the faults gone before the retry, which would otherwise fail
      // in the same way.
      await context.setOffline(false);
      site.service.faults.clear();
      await sendQueued(page);
      await expect.poll(() => page.evaluate(async () => (await window.__kxOfflineSummary()).items.length)).toBe(0);
      const arrived = site.service.shownRecords(person.phone);
      // Exactly one, also where only the reply was lost: there the service may have the recording
      // already when the page sends it again.
      expect(arrived).toHaveLength(1);
      expect(arrived[0]!.duration_sec).toBeGreaterThan(2.5);
    });
  }
});

/** Runs in the page: reads the upload queue, with the lengths of the decoded sound. */
async function queuedRecordings(): Promise<{ seconds: number; words: string; metadata: string }[]> {
  // Opened without a version, so an existing database is taken as it is. A failure isn't handled:
  // the promise stays open and the test ends by its timeout.
  const database = await new Promise<IDBDatabase>((resolve) => {
    const opening = indexedDB.open('kx_offline_queue_v1');
    opening.onsuccess = () => resolve(opening.result);
  });
  const items = await new Promise<{ payload: { blob: Blob; dft: string; metadata: string } }[]>((resolve) => {
    const reading = database.transaction('uploads').objectStore('uploads').getAll();
    reading.onsuccess = () => resolve(reading.result);
  });
  // Serves only to decode. Its length of one frame doesn't limit the decoded sound, whose full
  // duration is read below.
  const decoder = new OfflineAudioContext(1, 1, 48_000);
  return Promise.all(
    items.map(async ({ payload: { blob, dft, metadata } }) => ({
      seconds: (await decoder.decodeAudioData(await blob.arrayBuffer())).duration,
      words: dft,
      metadata,
    })),
  );
}

/** Runs in the page: the seconds and marks that would be lost if the page were killed now. */
async function unsaved(): Promise<{ seconds: number; marks: number }> {
  const settled = <T>(request: IDBRequest<T>) => new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
  const database = await settled(indexedDB.open('kx_running_recordings'));
  // getAll returns the slices in the order of their keys, so the last one tells how far the sound
  // is saved.
  const saved = await settled<{ seconds: number }[]>(database.transaction('slices').objectStore('slices').getAll());
  const [notes] = await settled<{ marks: number[] }[]>(database.transaction('recordings').objectStore('recordings').getAll());
  // The function is polled, and without this each look would leave another connection open.
  database.close();
  const { startedAt, _recordMarks } = window.__kx_app;
  // Started 5.2 seconds ago with a last slice at 4, this gives 1.2; without a slice, all 5.2 count
  // as unsaved. The time runs on during a pause, so the seconds mean something only while
  // recording goes on, but the marks do at any time.
  return { seconds: (Date.now() - startedAt!) / 1000 - (saved.at(-1)?.seconds ?? 0), marks: _recordMarks!.length - notes!.marks.length };
}

test('a page killed while recording loses at most two seconds; another open page leaves it alone', async ({ page, person, context }) => {
  await person.open();
  await record(page, 1);
  const started = Date.now();
  await control(page, 'mark').tap();
  // The disk is full until the event "room".
  await page.evaluate(() => {
    const put = IDBObjectStore.prototype.put;
    IDBObjectStore.prototype.put = () => {
      throw new DOMException('disk full', 'QuotaExceededError');
    };
    addEventListener('room', () => (IDBObjectStore.prototype.put = put));
  });

  // Another page of the app must not recover the running recording as an abandoned one.
  const other = await context.newPage();
  await other.goto('/odalen/app/');
  await recover(other);
  expect(await other.evaluate(async () => (await window.__kxOfflineSummary()).items)).toEqual([]);
  await other.close();
  await reach(page, 5);
  await page.evaluate(() => dispatchEvent(new Event('room')));
  // The gap has grown while nothing could be written. It falls below 1.5 only once later slices
  // are stored, which shows that saving resumes after the disk has room again.
  await expect.poll(async () => (await page.evaluate(unsaved)).seconds).toBeLessThan(1.5);

  // Adds the second that was recorded before the start time was taken.
  const recorded = 1 + (Date.now() - started) / 1000;
  await control(page, 'pause').tap();
  await expect(control(page, 'pause')).toHaveText('继续');
  // Marked during the pause, when no new sound arrives: the mark has to be saved on its own.
  await control(page, 'mark').tap();
  await expect.poll(async () => (await page.evaluate(unsaved)).marks).toBe(0);
  // Waits from before the crash, or the event could pass unnoticed.
  const crashed = page.waitForEvent('crash');
  // Never resolves, because the page is gone.
  void (await context.newCDPSession(page)).send('Page.crash').catch(() => undefined);
  await crashed;
  await page.close();
  const next = await context.newPage();
  await next.goto('/odalen/app/');
  await expect(next.getByText('录音中断，已自动保存')).toBeVisible();
  const [saved, ...others] = await next.evaluate(queuedRecordings);
  expect(others).toEqual([]);
  console.info(`killed after ${recorded.toFixed(1)} s, saved ${saved!.seconds.toFixed(1)} s`);
  expect(saved!.seconds).toBeGreaterThan(recorded - 2);
  expect(saved!.words).toContain('示例转写');
  // Both marks must survive: the one from the start and the one made during the pause.
  expect(JSON.parse(saved!.metadata)).toMatchObject({ marks: [expect.any(Number), expect.any(Number)], recorded_at: expect.any(String) });
});

test('a full disk does not end a recording; its unsaved sound can be uploaded again after a failure', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  await page.evaluate(() => {
    // Both ways to write are blocked, and for good: the sound after this point exists only in the
    // page's memory.
    IDBObjectStore.prototype.put = IDBObjectStore.prototype.add = () => {
      throw new DOMException('disk full', 'QuotaExceededError');
    };
  });
  await reach(page, 5);
  // The delay keeps the upload under way while the next check asks whether leaving is held up;
  // then the upload fails.
  site.service.faults.add({ path: 'records', method: 'POST', status: 502, delayMs: 1500 });
  await control(page, 'done').tap();
  // dispatchEvent returns false when a listener has cancelled the event, which is how a page asks
  // before it closes. Negated, true means that it asks.
  const asksBeforeLeaving = () => page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })));
  expect(await asksBeforeLeaving()).toBe(true);
  await expect(page.getByText('录音还没有上传')).toBeVisible();
  site.service.faults.clear();
  await page.getByRole('dialog').getByRole('button', { name: '重试' }).tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  await expect.poll(asksBeforeLeaving).toBe(false);
  const seconds = await lengthOf(page, soundsOf(site.service, person.phone)[0]!);
  // The retry must send the part from memory too, not just what was on the disk before it filled
  // up.
  expect(seconds).toBeGreaterThan(4.5);
});

test('sound that a full disk has refused is never called saved; after a restart the loss is reported', async ({ page, person, site }) => {
  await person.open();
  await record(page, 2);
  await page.evaluate(() => {
    IDBObjectStore.prototype.put = IDBObjectStore.prototype.add = () => {
      throw new DOMException('disk full', 'QuotaExceededError');
    };
  });
  await expect(page.locator('.od-rec-guard')).toContainText(/00:0\d 之后还没存到本机 · 请勿关闭应用/);
  // Other screens warn too: the user must not close the app there either.
  await page.evaluate(() => window.__kx_app._switchTo('rec'));
  await expect(page.getByText(/^正在录音 · 还没存到本机 · 00:/)).toBeVisible();
  await page.evaluate(() => window.__kx_app._switchTo('transcript'));
  // Holds back the failing answer until the gate opens, so that the row can be checked during the
  // upload without a race.
  const line = gate();
  site.service.faults.add({ path: 'records', method: 'POST', status: 502, until: line.opened });
  await control(page, 'done').tap();
  await expect(rows(page)).toContainText(/上传中 · 00:0\d 之后还没存到本机/);
  await expect(page.getByText(/已保存至本机|原音已存本机/)).toHaveCount(0);
  line.open();
  await expect(page.getByText('录音还没有上传')).toBeVisible();
  // Reloading drops the sound in memory and the blocked methods, so the app finds only what had
  // reached the disk.
  await page.reload();
  await expect(page.getByText(/今天 \d\d:\d\d 的录音在 00:0\d 之后没能存到本机，应用关闭后丢失了最后 00:/)).toBeVisible();
  // The loss is told once: after another reload the message is gone, but the saved part still
  // waits for its upload.
  await page.reload();
  await expect(rows(page)).toContainText('等待上传');
  await expect(page.getByText('没能存到本机')).toHaveCount(0);
});

test('a recording that a sign-out has ended is uploaded only to its owner', async ({ page, person, site }) => {
  const signIn = (phone: string) => page.evaluate((number) => window.KestroAuth.verifySms(number, '123456'), phone);
  const queued = () => page.evaluate(async () => (await window.__kxOfflineSummary()).items.length);
  await person.open();
  await record(page, 2);
  await page.evaluate(() => window.KestroAuth.logout());
  await expect(page.getByText('原音已存本机 · 登录后自动上传')).toBeVisible();
  // Keeps the person's number from the fourth digit on, so the two differ only in the first three.
  const next = `139${person.phone.slice(3)}`;
  await signIn(next);
  // The recording still lies on the device, but the second user must neither see it in the queue
  // nor send it.
  expect(await queued()).toBe(0);
  await signIn(person.phone);
  // Unless the queue, which begins five seconds after the start, has uploaded it already.
  await page.evaluate(async () => {
    const [item] = (await window.__kxOfflineSummary()).items;
    if (item) await window.__kxRetryOffline(item.id);
  });
  await expect.poll(() => site.service.shownRecords(person.phone).length).toBe(1);
  expect(site.service.shownRecords(next)).toHaveLength(0);
});

test('the keyboard focus moves to a heading after Done in the list, and after deleting the row', async ({ page, person, site }) => {
  // A refusal of the recording itself, so that Done ends in a dialog and leaves a row that can be
  // deleted.
  site.service.faults.add({ path: 'records', method: 'POST', ...refusal(400, 'TOO_LONG', '单条时长上限 300 分钟') });
  await page.clock.install();
  await person.open();
  await record(page, 2);
  await page.goBack();
  const heading = page.getByRole('heading', { name: '录音', exact: true });
  // Pressed by key and not tapped. The button goes away with the recording, and without care the
  // focus would be lost along with it.
  await page.getByRole('button', { name: '完成' }).press('Enter');
  await expect(page.getByRole('dialog')).toBeVisible();
  // Right after Done, another press would be ignored as the second one of a double press.
  await page.clock.runFor(500);
  await page.getByRole('button', { name: '知道了' }).press('Enter');
  await expect(heading).toBeFocused();
  await page.getByRole('button', { name: '删除本机录音' }).press('Enter');
  await page.getByRole('button', { name: '确认删除' }).press('Enter');
  // Deleting removes the focused row, so the focus needs a place that still exists.
  await expect(page.getByRole('heading', { name: '录音库' })).toBeFocused();
});

test('after Done or an import, the new recording is in sight, also in a list that was scrolled or searched', async ({ page, person }) => {
  // Thirty rows make the list long enough to scroll, and their common title tells them from the
  // new recording.
  person.has(...Array.from({ length: 30 }, (_, index) => ({ title: `会议 ${index}` })));
  await person.open();
  const newest = page.locator('.kx-rl-card').first().locator('.kx-rl-row, .kx-rl-task').first();
  const end = async () => {
    await control(page, 'done').tap();
    // Waits until something other than an old meeting is on top; the check for visibility could
    // otherwise pass on an old row.
    await expect(newest).not.toContainText('会议');
    await expect(newest).toBeInViewport();
  };
  await page.getByText('会议 25').scrollIntoViewIfNeeded();
  await record(page, 1);
  await end();

  await record(page, 1);
  await page.getByRole('button', { name: '返回，录音继续' }).tap();
  await page.getByRole('button', { name: '搜索', exact: true }).tap();
  // Returns to the recording while the search is still open, so that Done leads back to a searched
  // list.
  await page.locator('#kxRecSticky').tap();
  await end();

  await page.getByText('会议 25').scrollIntoViewIfNeeded();
  // Listens before the tap that opens the chooser, or the event could be missed.
  const chooser = page.waitForEvent('filechooser');
  await page.locator('#kx-import-audio-btn').tap();
  await (await chooser).setFiles({ name: '访谈.wav', mimeType: 'audio/wav', buffer: silence(3) });
  await page.getByRole('button', { name: '导入 1 个文件' }).tap();
  await expect(newest).toContainText('访谈');
  await expect(newest).toBeInViewport();
});

test('the second tap of a double tap on Done opens nothing', async ({ page, person, context }) => {
  // Fills the list, so that the second tap can land on a row that would open.
  person.has(...Array.from({ length: 12 }, () => ({ summary: '纪要' })));
  await person.open();
  await record(page, 1);
  // Measured beforehand, because the button is gone when the second tap comes to the same place.
  const { x, y, width, height } = (await control(page, 'done').boundingBox())!;
  const finger = await context.newCDPSession(page);
  const start = Date.now() / 1000;
  // The page compares the timestamps of the events: they stay the same on a slow machine.
  for (const [type, after] of [['touchStart', 0], ['touchEnd', 0.05], ['touchStart', 0.2], ['touchEnd', 0.25]] as const) {
    const touchPoints = type === 'touchStart' ? [{ x: x + width / 2, y: y + height / 2 }] : [];
    await finger.send('Input.dispatchTouchEvent', { type, touchPoints, timestamp: start + after });
  }
  await expect(page.getByText('已保存至本机 · 正在转写')).toBeVisible();
  await settle(page);
  await expect(page.locator('[data-proto-state="rec"]')).toBeVisible();
});

test.describe('quick taps', () => {
  // Four times 25 sequences.
  for (const seed of [1, 2, 3, 4]) {
    test(`random starts, pauses, marks and ends lose no recording and leave nothing open (${seed})`, async ({ page, person, site }) => {
      test.setTimeout(180_000);
      // Has to wrap the browser's functions before the app calls them, or what it opens early
      // would go uncounted.
      await page.addInitScript(countOpenThings);
      await person.open();
      // Published by one of the last features that start after the first screen.
      await page.waitForFunction(() => 'kxTxHero' in window);
      // The app may keep things open without a recording, so the end is compared with this state
      // and not with zero.
      const before = await page.evaluate(() => window.openThings());
      const finished = await page.evaluate(playRandomly, seed);
      await expect.poll(() => site.service.shownRecords(person.phone).length, { timeout: 20_000 }).toBe(finished);
      // The page polls for the minutes of each recording.
      await expect.poll(() => page.evaluate(() => window.openThings()), { timeout: 30_000 }).toEqual(before);
      expect(await page.evaluate(async () => (await window.__kxOfflineSummary()).items)).toEqual([]);
      // Counted again after the wait for open things, during which a late duplicate could have
      // arrived.
      expect(site.service.shownRecords(person.phone)).toHaveLength(finished);
    });
  }
});

declare global {
  interface Window {
    openThings(): { microphones: number; sockets: number; intervals: number; wakeLocks: number };
  }
}

/** Runs in the page, before anything else. */
function countOpenThings(): void {
  const tracks: MediaStreamTrack[] = [];
  const sockets: WebSocket[] = [];
  /** Only short ones, which belong to a recording: the app itself polls more rarely. */
  const intervals = new Set<number>();
  let wakeLocks = 0;

  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const microphone = await open(wanted);
    tracks.push(...microphone.getTracks());
    return microphone;
  };
  // Extends the browser's own class, as the name is reassigned only afterwards, and remembers each
  // socket to look at its state later.
  window.WebSocket = class extends WebSocket {
    constructor(...args: ConstructorParameters<typeof WebSocket>) {
      super(...args);
      sockets.push(this);
    }
  };
  const { setInterval: start, clearInterval: end } = window;
  window.setInterval = ((...args: Parameters<typeof setInterval>) => {
    const id = start(...args) as unknown as number;
    // An interval of 10 seconds or more isn't counted, nor is one without a delay, because
    // undefined is not less than a number.
    if (args[1]! < 10_000) intervals.add(id);
    return id;
  }) as typeof setInterval;
  window.clearInterval = (id) => {
    // Removing an id that was never counted does nothing, so long intervals need no special case.
    intervals.delete(id as number);
    end(id);
  };
  // Defined on the object itself, because the browser offers wakeLock as a read-only property that
  // an assignment wouldn't change. The replacement only counts and keeps no screen on.
  Object.defineProperty(navigator, 'wakeLock', {
    value: {
      async request() {
        wakeLocks++;
        const lock = new EventTarget() as EventTarget & { release(): Promise<void> };
        lock.release = async () => {
          wakeLocks--;
          // A real lock sends this event too, so listeners of the app run as usual.
          lock.dispatchEvent(new Event('release'));
        };
        return lock;
      },
    },
  });
  // Reads the states at the time of the call. Below CLOSING lie connecting and open sockets, and
  // both count as left open.
  window.openThings = () => ({
    microphones: tracks.filter(({ readyState }) => readyState === 'live').length,
    sockets: sockets.filter(({ readyState }) => readyState < WebSocket.CLOSING).length,
    intervals: intervals.size,
    wakeLocks,
  });
}

/** Runs in the page; resolves with the number of recordings that were finished and not cancelled. */
async function playRandomly(seed: number): Promise<number> {
  let state = seed * 7919;
  // Repeatable pseudo-random numbers from 0 to below - 1, so a failing seed plays the same choices
  // again. Seed 1 starts at 7919; the first call makes it 382_258_049, and modulo 3 that gives 2,
  // so the first start isn't tapped twice. The products stay below 2 to the power of 53 and are
  // therefore exact.
  const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  // Throws if the element is missing, which rejects the whole run: a button that vanishes too
  // early fails the test.
  const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
  // A button of its own to cancel from any state. It is placed inside the app's screen, so that
  // its click bubbles up to there like that of the other buttons.
  const cancel = document.createElement('button');
  cancel.dataset.kxRecAct = 'cancel';
  document.querySelector('.phone-screen')!.append(cancel);

  let finished = 0;
  for (let sequence = 0; sequence < 25; sequence++) {
    press('.phone-recbtn');
    if (random(3) === 0) press('.phone-recbtn');
    // The start takes a while, and the steps below need a running recording. If a double tap
    // prevented the start, this would wait until the test times out.
    while (!window.__kx_app.recording) await wait(10);
    // Long enough to be worth an upload.
    await wait(600);
    // Zero to four steps. Pauses and marks are equally likely, and an odd number of pauses means
    // that the recording ends while paused.
    for (let step = random(5); step > 0; step--) {
      press(`[data-kx-rec-act="${['mark', 'pause', 'pause', 'mark'][random(4)]}"]`);
      await wait(random(60));
    }
    // About one in four is cancelled and confirmed as such. It isn't counted, so its upload would
    // show up as one too many.
    if (random(4) === 0) {
      cancel.click();
      document.querySelector<HTMLElement>('.overlay.confirm .danger')!.click();
    } else {
      press('[data-kx-rec-act="done"]');
      if (random(3) === 0) press('[data-kx-rec-act="done"]');
      // Counts once even after a second press of Done, so a recording that was sent twice would
      // break the comparison.
      finished++;
    }
    // Half of the rounds go on at once, so a new start can meet the unfinished end of the one
    // before.
    if (random(2) === 0) await wait(random(200));
  }
  cancel.remove();
  return finished;
}
