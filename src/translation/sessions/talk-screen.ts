import { nothing, render } from 'lit-html';
import { navigateBack, navigateTo, toast, type Visit } from '../../core';
import { holdReload, userSignal, within } from '../../net';
import { AFTERWARDS, holdKeepAlive } from '../../shell/keep-alive';
import { showEnd, type EndTexts } from './end-screen';
import { forgetTalk, ownTalk, releaseTalk, updateStoredTalk } from './kept-talks';
import { saveQuietly } from './save-talk';
import type { SessionDraft } from './session';
import { UnheardCopy, type UnheardSpeech } from './unheard-speech';

/** A conversation or a lecture. */
export interface SpokenTalk {
  /** False while nothing can have been said. */
  readonly mayHaveWords: boolean;
  /** The text so far. */
  draft(): SessionDraft;
  /** Audio captured without a connection, with its position in the draft. */
  unheardSpeech(): UnheardSpeech[];
  /** Closes the microphone. Resolves when the last texts have come, which may need a connection first. */
  end(): Promise<void>;
}

/** Nearly always the last texts have come by then. */
const END_MS = 6000;
/** After an outage the last texts may take this long, also when the screen has been left. */
const LONGEST_END_MS = 600_000;

const COPY_MS = 2000;

/** Shown in place of the listening state. */
export const ENDING = '正在整理最后几句…';

/** `isFinal`: a text is complete. */
export type Changed = (isFinal?: boolean) => void;

type TalkClass<Talk> = new (changed: Changed, signal: AbortSignal) => Talk;

/** A talk on its screen. Its text is stored as it grows, and saved however the screen is left. */
export class TalkScreen<Talk extends SpokenTalk> {
  readonly talk: Talk;
  /** Waiting for the last texts; the end screen follows. */
  isEnding = false;
  /** The wait is so long that the user may leave. */
  private mayLeave = false;
  private hurry: () => void = () => undefined;
  private readonly scope = new AbortController();
  private readonly own = ownTalk();
  private readonly unheard = new UnheardCopy(this.own.id);
  private frame = 0;
  /** The text has changed since the last copy. */
  private hasNews = false;

  constructor(private readonly visit: Visit, Kind: TalkClass<Talk>, private readonly draw: () => void) {
    this.talk = new Kind(this.changed, this.signal);
    visit.signal.addEventListener('abort', () => {
      void this.leave();
      // Otherwise the next talk would begin with the view of this one.
      render(nothing, visit.view);
    }, { once: true });
    userSignal().addEventListener('abort', this.endAtOnce, { signal: this.signal });
    const timer = setInterval(() => void this.copy(), COPY_MS);
    this.signal.addEventListener('abort', () => clearInterval(timer), { once: true });
    addEventListener('pagehide', () => void this.copy(), { signal: this.signal });
    // Nothing more would be translated, and the sign-in form waits for the end of the talk.
    addEventListener('kestro-auth-expired', this.endAtOnce, { signal: this.signal });
  }

  /** Ends with the talk, which may be before the screen is left. */
  get signal(): AbortSignal {
    return this.scope.signal;
  }

  /** The screen takes no input. */
  get isWaiting(): boolean {
    return this.isEnding && !this.mayLeave;
  }

  /** Texts change many times a second; the screen is drawn once a frame. */
  readonly changed: Changed = (isFinal) => {
    this.hasNews = true;
    // A hidden page gets no frames, and may be killed.
    if (isFinal && !this.signal.aborted) void this.copy();
    this.frame ||= requestAnimationFrame(this.paint);
  };

  readonly paint = (): void => {
    this.frame = 0;
    if (!this.signal.aborted && !this.visit.signal.aborted) this.draw();
  };

  /** Stores text and unheard audio. True when there is unheard audio. */
  private async copy(): Promise<boolean> {
    const speech = this.talk.unheardSpeech();
    if (speech.length > 0 || this.hasNews) updateStoredTalk(this.own, this.talk.draft());
    this.hasNews = false;
    return this.unheard.keep(speech).then(() => speech.length > 0, () => false);
  }

  /** The user ends the talk. `nothing` is the message for a talk without text. */
  async end(nothing: string, textsOf: (draft: SessionDraft) => EndTexts): Promise<void> {
    if (this.isEnding) return this.mayLeave ? this.goOn() : undefined;
    if (!this.talk.mayHaveWords) {
      // Not when the screen was opened by mistake, or while text may still come, which is saved later.
      if (this.talk.draft().duration_sec && this.talk.unheardSpeech().length === 0) toast(nothing);
      return navigateBack('talk');
    }
    const draft = await this.lastWords();
    const { view, signal } = this.visit;
    if (signal.aborted) return void (draft && saveQuietly(this.own, draft));
    if (!draft) return this.goOn();
    if (draft.segments?.length) return showEnd(view, this.own, draft, textsOf(draft), signal);
    forgetTalk(this.own);
    toast(nothing);
    navigateTo('talk');
  }

  /** Leaves without the last texts. They still come into the talk, which is saved then. */
  private goOn(): void {
    toast('最后几句稍后补齐，见 翻译记录');
    navigateBack('talk');
  }

  private readonly endAtOnce = (): void => {
    void this.leave();
    this.hurry();
    // A recording may hold up the page's restart.
    if (!this.visit.signal.aborted) navigateTo('talk');
  };

  /** A talk that is ending already saves itself. */
  private async leave(): Promise<void> {
    if (this.signal.aborted || this.isEnding) return;
    const draft = await this.lastWords();
    if (draft) await saveQuietly(this.own, draft);
  }

  /** The whole talk. Undefined when its last audio couldn't be sent: it is stored, and saved later by `saveLostTalks`. */
  private async lastWords(): Promise<SessionDraft | undefined> {
    this.isEnding = true;
    this.paint();
    // Until the last texts have come, the user may close the page, or look for the talk in the list.
    updateStoredTalk(this.own, this.talk.draft());
    const releases = [holdReload('last words'), holdKeepAlive(AFTERWARDS)];
    const timer = setTimeout(() => {
      this.mayLeave = true;
      this.paint();
    }, END_MS);
    const hurried = new Promise<void>((resolve) => (this.hurry = resolve));
    await within(LONGEST_END_MS, Promise.race([this.talk.end(), hurried])).catch(() => undefined);
    clearTimeout(timer);
    const isOwedWords = await this.copy();
    const draft = this.talk.draft();
    this.scope.abort();
    for (const release of releases) release();
    if (isOwedWords) releaseTalk(this.own.id);
    return isOwedWords ? undefined : draft;
  }
}
