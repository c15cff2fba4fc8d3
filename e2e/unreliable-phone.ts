import type { Locator, Page } from '@playwright/test';
import type { LocalService } from '../local/service';
import { silence } from '../local/service/silence';
import { loseStorage } from './lose-storage';
import { hear } from './recorder';

/** A recording or an import, which must be uploaded once. */
interface Expected {
  /** Found in the title or the metadata of the uploaded recording. */
  name: string;
  owner: string;
  /** The page was closed although it had warned that the sound isn't saved. */
  mayBeLost?: boolean;
  /** The page has lost its note of the owner: any user may claim the recording. */
  isOwnerless?: boolean;
}

/** Seconds. The page gives up on a database that doesn't answer for five seconds. */
const STEP = 4;

/** A phone with random faults, and its users, who sign in one after the other. */
export class UnreliablePhone {
  readonly expected: Expected[] = [];
  /** The events so far, for the message of a failed test. */
  readonly story: string[] = [];
  private user: string;
  private isDiskFull = false;
  /** Recordings that were uploaded to another user who hadn't claimed them. */
  private unasked: string[] = [];
  /** The shell's recordings that the user has deleted. */
  private readonly deleted = new Set<string>();

  constructor(
    private readonly page: Page,
    private readonly service: LocalService,
    private readonly people: string[],
    private readonly random: (below: number) => number,
  ) {
    this.user = people[0]!;
  }

  /** To be called before the page is opened. */
  async install(): Promise<void> {
    await this.page.clock.install();
    await this.page.addInitScript(() => {
      // The local shell starts with a paired card.
      localStorage.setItem(
        'local-shell-card',
        localStorage.getItem('local-shell-card') ?? '{"paired":{"address":"C4:RD:00:00:00:01","name":"Halvane-07"}}',
      );
      const { put, add } = IDBObjectStore.prototype;
      const putAndTell: typeof put = function (this: IDBObjectStore, ...item) {
        const tell = () => Object.assign(window, { hasSavedSound: true });
        if (this.name === 'slices') this.transaction.addEventListener('complete', tell);
        return put.apply(this, item);
      };
      const refuse = () => {
        throw new DOMException('disk full', 'QuotaExceededError');
      };
      const look = () =>
        Object.assign(IDBObjectStore.prototype, sessionStorage.getItem('disk full') ? { put: refuse, add: refuse } : { put: putAndTell, add });
      addEventListener('disk', look);
      look();
      // A killed page does nothing more.
      for (const event of ['pagehide', 'beforeunload', 'visibilitychange']) {
        addEventListener(event, (end) => 'isKilled' in window && end.stopImmediatePropagation(), { capture: true });
      }
    });
  }

  /** Runs a function in the page, again if the app has reloaded itself meanwhile. */
  private async run<Args, Result>(act: (args: Args) => Result, args?: Args): Promise<Awaited<Result>> {
    for (;;) {
      try {
        await this.page.waitForFunction(
          () => '__kxAutoFinalizeRecoverable' in window && ('__kxPen' in window || !('KestroNative' in window)),
        );
        return (await this.page.evaluate(act as never, args)) as Awaited<Result>;
      } catch (error) {
        if (!/context was destroyed|navigat/.test(String(error))) throw error;
      }
    }
  }

  /** Moves the page's clock on in small steps, and lets its database, which works in real time, keep up. */
  async later(seconds: number): Promise<void> {
    for (let left = seconds; left > 0; left -= STEP) {
      await this.page.clock.runFor(Math.min(STEP, left) * 1000);
      await this.run(() => void window.__kxOfflineSummary());
    }
  }

  private async until(isSo: () => boolean, longest = 400): Promise<boolean> {
    for (let waited = 0; waited < longest; waited += 10) {
      if (await this.run(isSo)) return true;
      await this.later(10);
    }
    return false;
  }

  private isInShell = () => this.run(() => 'unreliable' in window);

  async record(): Promise<void> {
    await this.run(() => void (window.__kx_app.recording && window.__kx_app._stopRecord()));
    const name = `page-${this.expected.length}-`;
    await this.run((ref) => {
      Reflect.deleteProperty(window, 'hasSavedSound');
      window.__kx_app._newClientRef = () => ref + crypto.randomUUID();
      void window.__kx_app._startRecord();
    }, name);
    if (!(await this.until(() => window.__kx_app.recording))) return;
    // The browser records in real time. The shell's recordings are read from the shell, in `recorded`.
    if (!(await this.isInShell())) {
      this.expected.push({ name, owner: this.user });
      // An app that is killed before the disk has any sound has recorded nothing.
      const isHeard = () => this.run(() => 'hasSavedSound' in window || !window.__kx_app.recording);
      do await hear(this.page, 1300);
      while (!this.isDiskFull && !(await isHeard()));
    }
    for (let step = 1 + this.random(4); step > 0; step--) {
      await this.later(1 + this.random(9));
      if (this.random(3) === 0) await this.run(() => 'unreliable' in window && window.unreliable.surprise());
      else if (this.random(2) === 0) await this.run(() => window.__recActionHandler('pause'));
    }
    // Some recordings go on: the next events may kill the page or change the user during them.
    if (this.random(4) === 0) return;
    await this.run(() => void window.__kx_app._stopRecord());
  }

  async import(): Promise<void> {
    const name = `file-${this.expected.length}.wav`;
    const chooser = this.page.waitForEvent('filechooser');
    await this.run(() => void window.__kxImport.pick('home'));
    await (await chooser).setFiles([{ name, mimeType: 'audio/wav', buffer: silence(2) }]);
    const confirm = this.page.getByRole('dialog', { name: '导入录音' }).getByRole('button', { name: /导入 \d 个文件/ });
    await confirm.waitFor();
    // The button doesn't react until the lengths of the files are known.
    while ((await confirm.count()) > 0) {
      await confirm.evaluateAll(([button]) => (button as HTMLElement | undefined)?.click());
      await this.later(1);
    }
    this.expected.push({ name, owner: this.user });
  }

  /** Makes a recording with the card, if it is connected. */
  async recordWithCard(): Promise<void> {
    if (!(await this.until(() => (window.__kxPen.state() as { state: string }).state === 'ready'))) return;
    await this.run(() => window.localCard.press());
    await this.later(2 + this.random(9));
    const name = await this.run(async () => {
      await window.localCard.release();
      return window.localCard.recordings().at(-1)!.name;
    });
    this.expected.push({ name: `card-${name}`, owner: this.user });
  }

  /** Deletes a recording of the shell that waits in the queue, often while it is being uploaded. */
  async deleteWaiting(): Promise<void> {
    const find = () => this.run(async () => (await window.__kxOfflineSummary()).items.find(({ nativeId }) => nativeId));
    const item = await find();
    if (!item) return;
    await this.run((id) => void window.__kxRetryOffline(id), item.id);
    await this.later(this.random(8));
    if ((await find())?.id !== item.id) return;
    this.deleted.add(item.nativeId);
    await this.run(({ id, nativeId }) => {
      void Promise.resolve(window.KestroNative!.discardRecording!(nativeId)).catch(() => undefined);
      return window.__kxDeleteOffline(id);
    }, item);
  }

  async fillDisk(isFull: boolean): Promise<void> {
    this.isDiskFull = isFull;
    await this.run((value) => {
      if (value) sessionStorage.setItem('disk full', '1');
      else sessionStorage.removeItem('disk full');
      dispatchEvent(new Event('disk'));
    }, isFull);
  }

  /** False while the browser would ask before it closes the page. */
  private mayLeave = () => this.run(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));

  async kill(): Promise<void> {
    // The browser also asks during a recording, which loses nothing.
    const isAsked = !(await this.mayLeave()) && !(await this.run(() => window.__kx_app.recording));
    const isWarned = isAsked || (await this.run(() => document.body.innerText.includes('还没存到本机')));
    if (isWarned) for (const one of this.expected) one.mayBeLost ||= !this.arrived(one.name).length;
    await this.run(() => void Object.assign(window, { isKilled: true }));
    await this.page.reload();
  }

  /** The shell keeps its recordings, but the page's notes of their owners are lost. */
  async loseStorage(): Promise<void> {
    if (!(await this.isInShell())) return;
    this.expected.push(...(await this.recorded()));
    for (const one of this.expected) {
      one.isOwnerless ||= this.arrived(one.name).length === 0;
      // The page has also forgotten which ones were deleted.
      one.mayBeLost ||= this.deleted.delete(one.name);
    }
    // Otherwise the shell would restore the session.
    await this.signOut();
    await this.run(() => void Object.assign(window, { isKilled: true }));
    await loseStorage(this.page);
    this.isDiskFull = false;
    await this.page.goto('/odalen/app/?embed=android');
    await this.enter(this.people[this.random(2)]!);
  }

  private async enter(phone: string): Promise<void> {
    await this.run((number) => void window.KestroAuth.verifySms(number, '123456'), phone);
    this.user = phone;
    const isIn = (number: string) => localStorage.getItem('kestro_user')?.includes(number) ?? false;
    while (!(await this.run(isIn, phone))) await this.later(1);
    // Like the sign-in form, which covers the app until then.
    if (await this.mayLeave()) await this.page.reload();
  }

  async signIn(phone: string): Promise<void> {
    if (phone === this.user) return;
    await this.signOut();
    await this.enter(phone);
  }

  private async signOut(): Promise<void> {
    await this.run(() => void window.KestroAuth.logout());
    await this.later(2);
  }

  spoilLine(): void {
    const [fault] = [{ drop: 'request' as const }, { drop: 'reply' as const }, { status: 502 }].slice(this.random(3));
    this.service.faults.add({ path: 'records', method: 'POST', times: 1 + this.random(4), ...fault });
  }

  async randomEvent(): Promise<void> {
    const events: [string, () => unknown][] = [
      ['record', () => this.record()], ['record', () => this.record()], ['record', () => this.record()],
      ['import', () => this.import()], ['import', () => this.import()],
      ['card', async () => (await this.isInShell()) && this.recordWithCard()],
      ['disk', () => this.fillDisk(!this.isDiskFull)],
      ['kill', () => this.kill()],
      ['lost storage', () => this.loseStorage()],
      ['line', () => this.spoilLine()],
      ['delete', async () => (await this.isInShell()) && this.deleteWaiting()],
      ['next person', () => this.signIn(this.people.find((one) => one !== this.user)!)],
    ];
    const [name, act] = events[this.random(events.length)]!;
    this.story.push(name);
    await act();
    await this.later(1 + this.random(40));
  }

  /** The users who have the recording, once for each upload. */
  private arrived(name: string): string[] {
    return this.people.flatMap((phone) =>
      this.service
        .shownRecords(phone)
        .filter(({ title, metadata }) => JSON.stringify([title, metadata]).includes(name.endsWith('-') ? `"${name}` : `"${name}"`))
        .map(() => phone),
    );
  }

  /** Ends all faults; then the users take turns to press the buttons that their lists offer. */
  async recoverAll(): Promise<void> {
    this.service.faults.clear();
    await this.fillDisk(false);
    await this.run(() => 'unreliable' in window && window.unreliable.behave());
    await this.later(120);
    this.unasked = this.expected
      .filter(({ name, owner, isOwnerless }) => isOwnerless && this.arrived(name).some((phone) => phone !== owner))
      .map(({ name }) => name);
    for (let round = 0; round < 6 && (await this.wrongUploads()).length > 0; round++) {
      await this.signIn(this.people[round % 2]!);
      await this.run(() => window.__kx_app._switchTo('rec'));
      // The service answers in real time.
      await this.page.locator('.kx-rl-row, .kx-rl-task, .kx-rl-empty').first().waitFor();
      await this.later(100);
      await this.tapAll(this.page.locator('.kx-rl-task').getByRole('button', { name: /^(重试|上传到我的账号)$/ }));
      // A user who fetches a recording from the card takes it over: only its owner may do so here.
      const onCard = this.expected.filter(({ name }) => name.startsWith('card-') && this.arrived(name).length === 0);
      for (const { name } of onCard.filter(({ owner, isOwnerless }) => isOwnerless || owner === this.user)) {
        await this.run((file) => window.__kxPen.syncOne(file), name.slice('card-'.length));
        await this.later(10);
      }
      // A failed import first shows the reason in a dialog. So does a recording that still runs in the shell: it goes on.
      await this.tapAll(this.page.getByRole('dialog').getByRole('button', { name: /^(重试|继续录音)$/ }));
      await this.run(() => void (window.__kx_app.recording && window.__kx_app._stopRecord()));
      await this.later(100);
    }
  }

  private async tapAll(buttons: Locator): Promise<void> {
    await buttons.evaluateAll((found) => found.forEach((button) => (button as HTMLElement).click()));
    await this.later(2);
  }

  /** The shell's recordings since the last loss of the page's storage. */
  private async recorded(): Promise<Expected[]> {
    const sessions = Object.entries(await this.run(() => ('unreliable' in window ? window.unreliable.sessions() : {})));
    const phoneOf = (id: string) => this.people.find((phone) => this.service.store.account(phone).user.id === id) ?? id;
    const notes = await this.run(() => localStorage.getItem('kx_native_recordings') ?? '');
    const isNoted = (name: string) => notes.includes(`"${name}":{"clientRef":"page-`);
    return sessions
      .filter(([name]) => !this.expected.some((one) => one.name === name))
      // Recordings under a second don't count, nor cancelled ones whose start the page has reported as failed.
      .filter(([name, { state, seconds, isDropped }]) => (seconds >= 1 || state !== 'interrupted') && (!isDropped || isNoted(name)))
      .map(([name, { owner }]) => ({ name, owner: phoneOf(owner), isOwnerless: !isNoted(name) }));
  }

  /** Describes the recordings that weren't uploaded exactly once, to their owner. */
  async wrongUploads(): Promise<string[]> {
    return [...this.expected, ...(await this.recorded())].flatMap(({ name, owner, mayBeLost, isOwnerless }) => {
      const where = this.arrived(name);
      const isAllowed = where.length === 0 ? mayBeLost : where.length === 1 && (isOwnerless || where[0] === owner);
      const isRight = this.deleted.has(name) ? where.length === 0 : isAllowed;
      return isRight && !this.unasked.includes(name)
        ? []
        : [`${name} of ${owner} arrived at [${where.join()}]${this.unasked.includes(name) ? ' unasked' : ''}`];
    });
  }
}
