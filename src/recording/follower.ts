import { within } from '../net';
import type { Capture } from './capture';
import { LOOK_MS, stateOf, type RecorderState, type Wish, type Word } from './recorder-state';

const CONFIRM_MS = 3000;

interface Listener {
  /** The state is another one, or the recorder has taken up a wish. */
  changed(state: RecorderState): void;
  /** The recorder doesn't do what the user wants. */
  refused(wish: Wish, error: unknown): void;
  /** The length that the recorder has measured, and the clock's when it was asked. */
  measured(seconds: number, askedAt: number): void;
}

/** Follows one recorder: tells it what the user wants, and takes in whatever it says. */
export class Follower {
  private wish: Wish = 'recording';
  private word: Word | null = 'recording';
  /** What the recorder is being told; null when it has answered. */
  private told: Wish | null = null;
  /** Looks are numbered: an answer may come late, or after that of a later look. */
  private look = 0;
  private heardAt = 0;
  /** Counts taps and news: what was asked before is worth nothing. */
  private turn = 0;
  /** How loud it was at the last look, from a warning that nothing is heard until something is; null at other times. */
  private silence: number | null = null;
  private timer = 0;
  private shown: RecorderState = 'recording';
  private listener?: Listener;

  constructor(
    private readonly capture: Pick<Capture, 'pause' | 'resume' | 'ask' | 'canTell' | 'level'>,
    private readonly seconds: () => number,
  ) {}

  start(listener: Listener): void {
    this.listener = listener;
    this.timer = window.setInterval(() => {
      // Some shells can't be asked: their last word holds.
      if (!this.capture.canTell()) return;
      this.look++;
      void this.lookAgain();
      this.update();
    }, LOOK_MS);
  }

  end(): void {
    clearInterval(this.timer);
    this.listener = undefined;
  }

  get state(): RecorderState {
    return stateOf({ wish: this.wish, word: this.word, silentLooks: this.look - this.heardAt });
  }

  /** The last that is known: not to know changes nothing but the words. */
  private get known(): Word {
    return this.word ?? this.wish;
  }

  get isPaused(): boolean {
    return this.known === 'paused';
  }

  get hasEnded(): boolean {
    return this.known === 'ended';
  }

  /** The recorder hasn't taken up the last wish. */
  get isChanging(): boolean {
    return this.told !== null;
  }

  /** The last wish waits until the recorder has answered the one before. */
  get willChange(): boolean {
    return this.told !== null && this.told !== this.wish;
  }

  /** The recorder is paused, and nobody here wanted that. */
  get pausedItself(): boolean {
    return this.isPaused && this.wish === 'recording';
  }

  /** The last wish holds: one that comes while the recorder still answers waits for its turn. */
  async want(wish: Wish): Promise<void> {
    if (this.hasEnded) return;
    this.wish = wish;
    this.word = null;
    this.silence = null;
    this.turn++;
    const isAnswering = this.isChanging;
    this.told ??= wish;
    this.update();
    if (!isAnswering) {
      do await this.tell((this.told = this.wish));
      while (this.told !== this.wish && this.listener);
      this.told = null;
    }
    this.listener?.changed(this.state);
  }

  private async tell(wish: Wish): Promise<void> {
    try {
      await (wish === 'paused' ? this.capture.pause() : this.capture.resume());
      if (this.wish === wish) this.hear(wish);
    } catch (error) {
      // It also refuses what it does already.
      const found = await within(CONFIRM_MS, this.capture.ask()).catch(() => undefined);
      if (this.wish !== wish || !this.listener) return;
      if (found?.word !== wish) {
        this.wish = this.told = wish === 'paused' ? 'recording' : 'paused';
        this.listener.refused(wish, error);
      }
      if (found) this.hear(found.word);
      else this.update();
    }
  }

  /** The answer to a wish may be wrong: it holds until the next look, and only looks make sure. */
  private hear(word: Word): void {
    this.turn++;
    this.word = word;
    this.update();
  }

  /** The recorder warns that it hears nothing. It may go on all the same, and say that it records: silence. */
  loseSound(): void {
    this.silence = Infinity;
    this.hear('paused');
  }

  /** A level that falls or stands still may be what is left of the time before the warning. */
  private isSilent(): boolean {
    if (this.silence === null) return false;
    const before = this.silence;
    this.silence = this.capture.level() ?? 0;
    return this.silence <= before;
  }

  /** Asks the recorder what it does. */
  async lookAgain(): Promise<void> {
    const { turn, look } = this;
    const askedAt = this.seconds();
    const found = await this.capture.ask().catch(() => undefined);
    if (!found || turn !== this.turn || look < this.heardAt) return;
    // What it still does before it has taken up the wish says nothing.
    if (this.told && found.word !== this.wish) return;
    const isSilent = found.word === 'recording' && this.isSilent();
    if (!isSilent) this.silence = null;
    this.word = isSilent ? 'paused' : found.word;
    this.heardAt = look;
    this.update();
    if (found.seconds && !isSilent) this.listener?.measured(found.seconds, askedAt);
  }

  private update(): void {
    const { state } = this;
    if (state === this.shown) return;
    this.shown = state;
    this.listener?.changed(state);
  }
}
