import type { Locator, Page } from '@playwright/test';
import type { LocalService } from '../local/service';
import { silence } from '../local/service/silence';
import { loseStorage } from './lose-storage';
import { hear } from './recorder';

/** What a person has recorded or imported, under the name by which the service's records tell of it. */
interface Thing {
  name: string;
  owner: string;
  /** The page has said that it isn't stored, and was closed all the same. */
  mayBeLost?: boolean;
  /** Nobody has learnt of its beginning: whoever says that it is theirs gets it. */
  isOwnerless?: boolean;
}

/** The page gives its disk up after five seconds. */
const STEP = 4;

/** A phone on which much goes wrong, and the people who use it one after the other. */
export class UnreliablePhone {
  readonly things: Thing[] = [];
  /** What has happened, to be read when something is amiss. */
  readonly story: string[] = [];
  private user: string;
  private isDiskFull = false;
  /** What went to somebody else's account before anybody had said that it was theirs. */
  private unasked: string[] = [];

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
      // The local shell's card, as it is once somebody has paired it.
      localStorage.setItem(
        'local-shell-card',
        localStorage.getItem('local-shell-card') ?? '{"paired":{"address":"C4:RD:00:00:00:01","name":"Halvane-07"}}',
      );
      const { put, add } = IDBObjectStore.prototype;
      const refuse = () => {
        throw new DOMException('disk full', 'QuotaExceededError');
      };
      const look = () =>
        Object.assign(IDBObjectStore.prototype, sessionStorage.getItem('disk full') ? { put: refuse, add: refuse } : { put, add });
      addEventListener('disk', look);
      look();
      // A killed page does nothing more.
      for (const event of ['pagehide', 'beforeunload', 'visibilitychange']) {
        addEventListener(event, (end) => 'isKilled' in window && end.stopImmediatePropagation(), { capture: true });
      }
    });
  }

  /** The app may start itself anew at any time. */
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

  /** The page's clock runs, and its disk, which has a time of its own, keeps up. */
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
    const name = `page-${this.things.length}-`;
    await this.run((ref) => {
      window.__kx_app._newClientRef = () => ref + crypto.randomUUID();
      void window.__kx_app._startRecord();
    }, name);
    if (!(await this.until(() => window.__kx_app.recording))) return;
    // The browser's recorder has a time of its own too. The shell itself tells what it records.
    if (!(await this.isInShell())) {
      this.things.push({ name, owner: this.user });
      await hear(this.page, 1300);
    }
    for (let step = 1 + this.random(4); step > 0; step--) {
      await this.later(1 + this.random(9));
      if (this.random(3) === 0) await this.run(() => 'unreliable' in window && window.unreliable.surprise());
      else if (this.random(2) === 0) await this.run(() => window.__recActionHandler('pause'));
    }
    // Now and then it is killed, or somebody else signs in, in the middle of it.
    if (this.random(4) === 0) return;
    await this.run(() => void window.__kx_app._stopRecord());
  }

  async import(): Promise<void> {
    const name = `file-${this.things.length}.wav`;
    const chooser = this.page.waitForEvent('filechooser');
    await this.run(() => void window.__kxImport.pick('home'));
    await (await chooser).setFiles([{ name, mimeType: 'audio/wav', buffer: silence(2) }]);
    const confirm = this.page.getByRole('dialog', { name: '导入录音' }).getByRole('button', { name: /导入 \d 个文件/ });
    await confirm.waitFor();
    // It waits until the files' lengths are known.
    while ((await confirm.count()) > 0) {
      await confirm.evaluateAll(([button]) => (button as HTMLElement | undefined)?.click());
      await this.later(1);
    }
    this.things.push({ name, owner: this.user });
  }

  /** Somebody records with the card that lies on the table. */
  async recordWithCard(): Promise<void> {
    if (!(await this.until(() => (window.__kxPen.state() as { state: string }).state === 'ready'))) return;
    await this.run(() => window.localCard.press());
    await this.later(2 + this.random(9));
    const name = await this.run(async () => {
      await window.localCard.release();
      return window.localCard.recordings().at(-1)!.name;
    });
    this.things.push({ name: `card-${name}`, owner: this.user });
  }

  async fillDisk(isFull: boolean): Promise<void> {
    this.isDiskFull = isFull;
    await this.run((value) => {
      if (value) sessionStorage.setItem('disk full', '1');
      else sessionStorage.removeItem('disk full');
      dispatchEvent(new Event('disk'));
    }, isFull);
  }

  async kill(): Promise<void> {
    const isTold = await this.run(() => document.body.innerText.includes('还没存到本机'));
    if (isTold) for (const thing of this.things) thing.mayBeLost ||= !this.arrived(thing.name).length;
    await this.run(() => void Object.assign(window, { isKilled: true }));
    await this.page.reload();
  }

  /** The shell keeps its files; whose they are is known no longer. */
  async loseStorage(): Promise<void> {
    if (!(await this.isInShell())) return;
    this.things.push(...(await this.recorded()));
    for (const thing of this.things) thing.isOwnerless ||= this.arrived(thing.name).length === 0;
    // The shell would bring their session back.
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

  async something(): Promise<void> {
    const ways: [string, () => unknown][] = [
      ['record', () => this.record()], ['record', () => this.record()], ['record', () => this.record()],
      ['import', () => this.import()], ['import', () => this.import()],
      ['card', async () => (await this.isInShell()) && this.recordWithCard()],
      ['disk', () => this.fillDisk(!this.isDiskFull)],
      ['kill', () => this.kill()],
      ['lost storage', () => this.loseStorage()],
      ['line', () => this.spoilLine()],
      ['next person', () => this.signIn(this.people.find((one) => one !== this.user)!)],
    ];
    const [name, act] = ways[this.random(ways.length)]!;
    this.story.push(name);
    await act();
    await this.later(1 + this.random(40));
  }

  private arrived(name: string): string[] {
    return this.people.flatMap((phone) =>
      this.service
        .shownRecords(phone)
        .filter(({ title, metadata }) => JSON.stringify([title, metadata]).includes(name.endsWith('-') ? `"${name}` : `"${name}"`))
        .map(() => phone),
    );
  }

  /** Everything is well again: whoever looks at their list taps what it offers. */
  async recoverAll(): Promise<void> {
    this.service.faults.clear();
    await this.fillDisk(false);
    await this.run(() => 'unreliable' in window && window.unreliable.behave());
    await this.later(120);
    this.unasked = this.things
      .filter(({ name, owner, isOwnerless }) => isOwnerless && this.arrived(name).some((phone) => phone !== owner))
      .map(({ name }) => name);
    for (let round = 0; round < 6 && (await this.amiss()).length > 0; round++) {
      await this.signIn(this.people[round % 2]!);
      await this.run(() => window.__kx_app._switchTo('rec'));
      // The service has a time of its own.
      await this.page.locator('.kx-rl-row, .kx-rl-task, .kx-rl-empty').first().waitFor();
      await this.later(100);
      await this.tapAll(this.page.locator('.kx-rl-task').getByRole('button', { name: /^(重试|上传到我的账号)$/ }));
      // Who fetches a recording from the card has taken it over.
      const onCard = this.things.filter(({ name }) => name.startsWith('card-') && this.arrived(name).length === 0);
      if (onCard.every(({ owner, isOwnerless }) => isOwnerless || owner === this.user))
        await this.tapAll(this.page.locator('.kx-rl-task').getByRole('button', { name: '同步' }));
      // A failed import tells why before it is sent again; what the shell still records has a card.
      await this.tapAll(this.page.getByRole('dialog').getByRole('button', { name: /^(重试|继续录音)$/ }));
      await this.later(100);
    }
  }

  private async tapAll(buttons: Locator): Promise<void> {
    await buttons.evaluateAll((found) => found.forEach((button) => (button as HTMLElement).click()));
    await this.later(2);
  }

  /** What the shell has recorded since the page's storage was lost last, as far as it says whose that is. */
  private async recorded(): Promise<Thing[]> {
    const sessions = Object.entries(await this.run(() => ('unreliable' in window ? window.unreliable.sessions() : {})));
    const phoneOf = (id: string) => this.people.find((phone) => this.service.store.account(phone).user.id === id) ?? id;
    const notes = await this.run(() => localStorage.getItem('kx_native_recordings') ?? '');
    const isNoted = (name: string) => notes.includes(`"${name}":{"clientRef":"page-`);
    return sessions
      .filter(([name]) => !this.things.some((thing) => thing.name === name))
      // Less than a second is no recording, and what was dropped is none if its user was told that it couldn't begin.
      .filter(([name, { state, seconds, isDropped }]) => (seconds >= 1 || state !== 'interrupted') && (!isDropped || isNoted(name)))
      .map(([name, { owner }]) => ({ name, owner: phoneOf(owner), isOwnerless: !isNoted(name) }));
  }

  /** What hasn't arrived once, at its owner's. */
  async amiss(): Promise<string[]> {
    return [...this.things, ...(await this.recorded())].flatMap(({ name, owner, mayBeLost, isOwnerless }) => {
      const where = this.arrived(name);
      const isRight = where.length === 0 ? mayBeLost : where.length === 1 && (isOwnerless || where[0] === owner);
      return isRight && !this.unasked.includes(name)
        ? []
        : [`${name} of ${owner} arrived at [${where.join()}]${this.unasked.includes(name) ? ' unasked' : ''}`];
    });
  }
}
