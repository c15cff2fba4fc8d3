import { nothing, render } from 'lit-html';
import { navigateBack, navigateTo, toast, type Visit } from '../../core';
import { holdReload, whenUserLeaves } from '../../net';
import { holdKeepAlive } from '../../shell/keep-alive';
import { showEnd, type EndTexts } from './end-screen';
import { forgetTalk, keepTalk, letGo, ownTalk } from './kept-talks';
import { saveQuietly } from './save-talk';
import type { SessionDraft } from './session';
import { UnheardCopy, type UnheardSpeech } from './unheard-speech';

/** A conversation or a lecture. */
export interface SpokenTalk {
  /** How many of its pieces are finished. */
  readonly finished: number;
  /** Somebody may have said something. */
  readonly mayHaveWords: boolean;
  /** All that was said so far. */
  draft(): SessionDraft;
  /** What was said without a connection, and where it belongs in the draft. */
  unheardSpeech(): UnheardSpeech[];
  /** Nobody speaks any more. Resolves when the last words are in, which may need a connection first. */
  end(): Promise<void>;
}

/** Nearly always the last words are in by then. */
const END_MS = 6000;
/** After an outage they may still be had: so long they are waited for, whoever looks at the talk. */
const LONGEST_END_MS = 600_000;

const COPY_MS = 2000;

/** Stands where the screen otherwise says that it listens. */
export const ENDING = '正在整理最后几句…';

type TalkClass<Talk> = new (changed: () => void, signal: AbortSignal) => Talk;

/** How to end each talk whose last words aren't in yet. */
const unfinished = new Set<() => void>();
whenUserLeaves(() => unfinished.forEach((end) => end()));

/** A talk on its screen. What was said is kept on the device as it grows, and saved however the screen is left. */
export class TalkScreen<Talk extends SpokenTalk> {
  readonly talk: Talk;
  /** The last words are awaited; then the end screen follows. */
  isEnding = false;
  /** They take so long that the user may go on without them. */
  private mayLeave = false;
  private hurry: () => void = () => undefined;
  private readonly scope = new AbortController();
  private readonly own = ownTalk();
  private readonly unheard = new UnheardCopy(this.own.id);
  private frame = 0;
  private kept = 0;
  /** Words have come since the last regular copy: a sentence may last long. */
  private hasNews = false;
  /** The user may choose other languages while the last words are awaited. */
  private languages: Pick<SessionDraft, 'lang_pair'> = {};

  constructor(private readonly visit: Visit, Kind: TalkClass<Talk>, private readonly draw: () => void) {
    this.talk = new Kind(this.changed, this.signal);
    visit.signal.addEventListener('abort', () => {
      void this.leave();
      // The next talk doesn't begin with the sight of this one.
      render(nothing, visit.view);
    }, { once: true });
    unfinished.add(this.endAtOnce);
    const timer = setInterval(() => void this.copy(), COPY_MS);
    this.signal.addEventListener('abort', () => clearInterval(timer), { once: true });
    addEventListener('pagehide', () => void this.copy(), { signal: this.signal });
  }

  /** Ends with the talk, which may be before the screen is left. */
  get signal(): AbortSignal {
    return this.scope.signal;
  }

  /** Nothing can be done on the screen meanwhile. */
  get isWaiting(): boolean {
    return this.isEnding && !this.mayLeave;
  }

  /** Words come many times a second; the screen shows them once a frame. */
  readonly changed = (): void => {
    this.hasNews = true;
    const { finished } = this.talk;
    // A page out of sight gets no frames, and may never come back.
    if (finished !== this.kept && !this.signal.aborted) void this.copy();
    this.kept = finished;
    this.frame ||= requestAnimationFrame(this.paint);
  };

  readonly paint = (): void => {
    this.frame = 0;
    if (!this.signal.aborted && !this.visit.signal.aborted) this.draw();
  };

  private draftNow(): SessionDraft {
    return { ...this.talk.draft(), ...this.languages };
  }

  /** True when something has to be heard later. */
  private async copy(): Promise<boolean> {
    const speech = this.talk.unheardSpeech();
    if (speech.length > 0 || this.hasNews) keepTalk(this.own, this.draftNow());
    this.hasNews = false;
    return this.unheard.keep(speech).then(() => speech.length > 0, () => false);
  }

  /** The user ends the talk. `nothing` is said when it has no words. */
  async end(nothing: string, textsOf: (draft: SessionDraft) => EndTexts): Promise<void> {
    if (this.isEnding) return this.mayLeave ? this.goOn() : undefined;
    // Whoever has opened it by mistake is gone at once. What may still be understood is saved behind.
    if (!this.talk.mayHaveWords) return navigateBack('talk');
    const draft = await this.lastWords();
    const { view, signal } = this.visit;
    if (signal.aborted) return void (draft && saveQuietly(this.own, draft));
    if (!draft) return this.goOn();
    if (draft.segments?.length) return showEnd(view, this.own, draft, textsOf(draft), signal);
    forgetTalk(this.own);
    toast(nothing);
    navigateTo('talk');
  }

  /** Without waiting any longer: the last words still come into the talk, which is saved then. */
  private goOn(): void {
    toast('最后几句稍后补齐，见 翻译记录');
    navigateBack('talk');
  }

  private readonly endAtOnce = (): void => {
    void this.leave();
    this.hurry();
  };

  /** One that is ending already saves itself. */
  private async leave(): Promise<void> {
    if (this.signal.aborted || this.isEnding) return;
    // The page may be closed before the last words are in.
    keepTalk(this.own, this.draftNow());
    const draft = await this.lastWords();
    if (draft) await saveQuietly(this.own, draft);
  }

  /** The whole talk. Nothing when its end can't be heard for long: it is on the device, and has its turn with the talks that a killed page leaves. */
  private async lastWords(): Promise<SessionDraft | undefined> {
    this.isEnding = true;
    this.languages = { lang_pair: this.talk.draft().lang_pair };
    this.paint();
    const releases = [holdReload('last words'), holdKeepAlive({ title: '正在整理', text: '离开应用后仍会继续', ticking: false })];
    const timer = setTimeout(() => {
      this.mayLeave = true;
      this.paint();
    }, END_MS);
    const hurried = new Promise<void>((resolve) => (this.hurry = resolve));
    const longest = setTimeout(this.hurry, LONGEST_END_MS);
    await Promise.race([this.talk.end(), hurried]);
    clearTimeout(timer);
    clearTimeout(longest);
    unfinished.delete(this.endAtOnce);
    const isOwedWords = await this.copy();
    const draft = this.draftNow();
    this.scope.abort();
    for (const release of releases) release();
    if (isOwedWords) letGo(this.own.id);
    return isOwedWords ? undefined : draft;
  }
}
