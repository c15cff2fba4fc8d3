import { within } from '../net';
import type { Capture } from './capture';
import { POLL_MS, stateOf, type RecorderState, type ReportedState, type RequestedState } from './recorder-state';

const CONFIRM_MS = 3000;

interface Listener {
  /** The state has changed, or the recorder has answered a request. */
  changed(state: RecorderState): void;
  /** The recorder didn't do what the user requested. */
  refused(requested: RequestedState, error: unknown): void;
  /** The length that the recorder has measured, and the reading of the session's clock when it was asked. */
  measured(seconds: number, askedAt: number): void;
}

/** Follows one recorder: passes on the user's requests, and works out its state from its reports. */
export class Follower {
  /** The user's last request. */
  private requested: RequestedState = 'recording';
  /** The recorder's last report since that request; null for none. */
  private reported: ReportedState | null = 'recording';
  /** The request that the recorder hasn't answered yet; null for none. */
  private sent: RequestedState | null = null;
  /** Polls are numbered: an answer may arrive late, or after the answer to a later poll. */
  private poll = 0;
  private answeredPoll = 0;
  /** Grows with each request and report: the answer to an older question is out of date. */
  private revision = 0;
  /** The level at the last poll since the recorder warned of silence; null once sound is back. */
  private silentLevel: number | null = null;
  private timer = 0;
  private shown: RecorderState = 'recording';
  private listener?: Listener;

  constructor(
    private readonly capture: Pick<Capture, 'pause' | 'resume' | 'report' | 'canReport' | 'level'>,
    private readonly seconds: () => number,
  ) {}

  start(listener: Listener): void {
    this.listener = listener;
    this.timer = window.setInterval(() => {
      // Some shells have no status call: their last report stands.
      if (!this.capture.canReport()) return;
      this.poll++;
      void this.check();
      this.update();
    }, POLL_MS);
  }

  end(): void {
    clearInterval(this.timer);
    this.listener = undefined;
  }

  get state(): RecorderState {
    return stateOf({ requested: this.requested, reported: this.reported, unansweredPolls: this.poll - this.answeredPoll });
  }

  /** The last certain state. While the recorder doesn't answer, only labels change: buttons and clock stay as they are. */
  private get lastKnown(): ReportedState {
    return this.reported ?? this.requested;
  }

  get isPaused(): boolean {
    return this.lastKnown === 'paused';
  }

  get hasEnded(): boolean {
    return this.lastKnown === 'ended';
  }

  /** The recorder hasn't answered the last request. */
  get isChanging(): boolean {
    return this.sent !== null;
  }

  /** The last request waits until the recorder has answered the one before. */
  get hasQueuedRequest(): boolean {
    return this.sent !== null && this.sent !== this.requested;
  }

  /** The recorder is paused, although the user wants it to record. */
  get isInterrupted(): boolean {
    return this.isPaused && this.requested === 'recording';
  }

  /** Only the last request counts: one that is made before the recorder has answered is sent after its answer. */
  async request(state: RequestedState): Promise<void> {
    if (this.hasEnded) return;
    this.requested = state;
    this.reported = null;
    this.silentLevel = null;
    this.revision++;
    const isAnswering = this.isChanging;
    this.sent ??= state;
    this.update();
    if (!isAnswering) {
      do await this.send((this.sent = this.requested));
      while (this.sent !== this.requested && this.listener);
      this.sent = null;
    }
    this.listener?.changed(this.state);
  }

  private async send(state: RequestedState): Promise<void> {
    try {
      await (state === 'paused' ? this.capture.pause() : this.capture.resume());
      if (this.requested === state) this.accept(state);
    } catch (error) {
      // A recorder also refuses to pause when it is paused already.
      const report = await within(CONFIRM_MS, this.capture.report()).catch(() => undefined);
      if (this.requested !== state || !this.listener) return;
      if (report?.state !== state) {
        this.requested = this.sent = state === 'paused' ? 'recording' : 'paused';
        this.listener.refused(state, error);
      }
      if (report) this.accept(report.state);
      else this.update();
    }
  }

  /** The answer to a request may be wrong: it stands until the next poll. */
  private accept(state: ReportedState): void {
    this.revision++;
    this.reported = state;
    this.update();
  }

  /** The recorder warns that it hears nothing. It may go on reporting "recording", and record silence. */
  warnOfSilence(): void {
    this.silentLevel = Infinity;
    this.accept('paused');
  }

  /** The recorder's level decays slowly: one that falls or stands still may be left over from before the warning. */
  private isSilent(): boolean {
    if (this.silentLevel === null) return false;
    const before = this.silentLevel;
    this.silentLevel = this.capture.level() ?? 0;
    return this.silentLevel <= before;
  }

  /** Asks the recorder for its state. */
  async check(): Promise<void> {
    const { revision, poll } = this;
    const askedAt = this.seconds();
    const report = await this.capture.report().catch(() => undefined);
    if (!report || revision !== this.revision || poll < this.answeredPoll) return;
    // Until the recorder has answered a request, it still reports the state before.
    if (this.sent && report.state !== this.requested) return;
    const isSilent = report.state === 'recording' && this.isSilent();
    if (!isSilent) this.silentLevel = null;
    this.reported = isSilent ? 'paused' : report.state;
    this.answeredPoll = poll;
    this.update();
    if (report.seconds && !isSilent) this.listener?.measured(report.seconds, askedAt);
  }

  private update(): void {
    const { state } = this;
    if (state === this.shown) return;
    this.shown = state;
    this.listener?.changed(state);
  }
}
