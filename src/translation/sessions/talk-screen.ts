import { nothing, render } from 'lit-html';
import { navigateBack, navigateTo, toast, type Visit } from '../../core';
import { holdReload, whenUserLeaves } from '../../net';
import { holdKeepAlive } from '../../shell/keep-alive';
import type { Notice } from '../speech/banner';
import { showEnd, type EndTexts } from './end-screen';
import { forgetTalk, keepTalk, letGo, ownTalk, saveQuietly } from './save-talk';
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

/** A service that refuses may hang up and answer the next call all the same; that it hears again only words tell. */
const HIDES_NO_COMPLAINT: Notice['kind'][] = ['not-heard', 'reconnecting', 'connected'];

type TalkClass<Talk> = new (changed: () => void, notify: (notice: Notice) => void, signal: AbortSignal) => Talk;

/** How to end each talk whose last words aren't in yet. */
const unfinished = new Set<() => void>();
whenUserLeaves(() => unfinished.forEach((end) => end()));

/** A talk on its screen. What was said is kept on the device as it grows, and saved however the screen is left. */
export class TalkScreen<Talk extends SpokenTalk> {
  readonly talk: Talk;
  notice: Notice = { kind: 'nothing' };
  /** The last words are awaited; then the end screen follows. */
  isEnding = false;
  /** They take so long that the user may go on without them. */
  private mayLeave = false;
  /** Nobody has waited for them: they are on the device, and have their turn with the talks that a killed page leaves. */
  private isOwedWords = false;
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
    // Words come many times a second; the screen shows them once a frame.
    const changed = () => {
      this.hasNews = true;
      // A page out of sight gets no frames, and may never come back.
      this.keep();
      this.frame ||= requestAnimationFrame(this.paint);
    };
    this.talk = new Kind(changed, this.notify, this.signal);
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

  readonly notify = (notice: Notice): void => {
    const isRefused = this.notice.kind === 'complaint';
    if (isRefused ? HIDES_NO_COMPLAINT.includes(notice.kind) : notice.kind === 'heard') return;
    this.notice = notice;
    this.paint();
  };

  readonly paint = (): void => {
    this.frame = 0;
    if (this.signal.aborted || this.visit.signal.aborted) return;
    this.keep();
    this.draw();
  };

  private draftNow(): SessionDraft {
    return { ...this.talk.draft(), ...this.languages };
  }

  private keep(): void {
    const { finished } = this.talk;
    if (finished !== this.kept && !this.signal.aborted) keepTalk(this.own, this.draftNow());
    this.kept = finished;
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
    if (signal.aborted || this.isOwedWords) {
      void this.saveLeft(draft);
      if (!signal.aborted) this.goOn();
      return;
    }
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
    await this.saveLeft(await this.lastWords());
  }

  private async saveLeft(draft: SessionDraft): Promise<void> {
    if (this.isOwedWords) letGo(this.own.id);
    else await saveQuietly(this.own, draft);
  }

  private async lastWords(): Promise<SessionDraft> {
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
    this.isOwedWords = await this.copy();
    const draft = this.draftNow();
    this.scope.abort();
    for (const release of releases) release();
    return draft;
  }
}
