import { announce, toast } from '../../core';
import { onReturn } from '../../core/moments/on-return';
import { SoundQueue } from '../aloud/sound-queue';
import { spokenDraft, type SessionDraft } from '../sessions/session';
import type { Changed, SpokenTalk } from '../sessions/talk-screen';
import type { UnheardSpeech } from '../sessions/unheard-speech';
import { talkConfig } from '../settings';
import type { Troubles } from '../speech/banner';
import { connectedHeadset } from '../speech/headset';
import { Interpreter } from '../speech/interpreter';
import { whole, type Pair } from '../speech/subtitles';
import { TalkMicrophone } from '../speech/talk-microphone';
import { followHeadset } from '../speech/follow-headset';
import { addToCards, type Card } from './cards';

const RETRY_MS = 1500;
/** After an outage of this length, no more audio is kept. */
const OFFLINE_MS = 180_000;
const LAST_WORDS_MS = 1800;
/** The extra time on a slow line. */
const SLOW_WORDS_MS = 4000;
/** How long unsent audio waits for a connection. */
const CONNECT_MS = 3_600_000;

/** Translates a speaker, for hours if need be, until `end` or until the signal aborts. */
export class Lecture implements SpokenTalk {
  readonly cards: Card[] = [];
  /** The name of the headset that the translation is spoken into. Without one, the translation is only shown. */
  headset = '';
  readonly troubles: Troubles = {};
  private lostAt = 0;
  private readonly microphone: TalkMicrophone;
  /** Replaced when the languages or the headset change. */
  private interpreter!: Interpreter;
  private readonly sounds: SoundQueue;

  constructor(private readonly changed: Changed, private readonly signal: AbortSignal) {
    this.microphone = new TalkMicrophone({
      onFrame: (frame) => this.interpreter.send(frame),
      onLost: () => void this.listen(),
      onBegin: (open) => void followHeadset((headset, isFirst) => this.follow(headset, isFirst), open),
    }, signal);
    // After a phone call, the microphone opens again by itself.
    onReturn(() => this.troubles.hasNoMicrophone && this.listen(), this.microphone.signal);
    this.sounds = new SoundQueue(() => this.askForTouch(), this.microphone.signal);
    this.connect();
  }

  /** The sentence under way. */
  get live(): Pair {
    return this.interpreter.subtitles.live;
  }

  /** The languages that are being heard and shown. The user may have chosen others for the next connection. */
  get languages(): { from: string; to: string } {
    return this.interpreter.languages;
  }

  get mayHaveWords(): boolean {
    const { live, interpreter: { unheard } } = this;
    return this.cards.length > 0 || live.src !== '' || live.dst !== '' || (this.lostAt > 0 && unheard.length > 0);
  }

  get seconds(): number {
    return this.microphone.seconds;
  }

  /** False until the microphone is open for the first time. */
  get hasBegun(): boolean {
    return this.microphone.hasBegun;
  }

  async listen(): Promise<void> {
    this.note({ hasNoMicrophone: false });
    try {
      await this.microphone.open();
      this.changed();
    } catch {
      if (this.microphone.signal.aborted) return;
      this.note({ hasNoMicrophone: true });
      toast('无法访问麦克风，请授权后重试');
    }
  }

  add(pair: Pair): void {
    addToCards(this.cards, pair, this.seconds, Date.now());
    this.changed(true);
  }

  note(change: Troubles): void {
    Object.assign(this.troubles, change);
    this.changed();
  }

  /** Connects again with the current languages and headset. */
  reconnect(): void {
    this.connect(this.interpreter.passOn());
    this.changed();
  }

  async end(): Promise<void> {
    await this.microphone.delivered();
    this.microphone.close();
    await this.interpreter.finish(LAST_WORDS_MS, CONNECT_MS, SLOW_WORDS_MS);
  }

  draft(): SessionDraft {
    const cards = [...this.cards];
    const { languages: { from, to }, unheard } = this.interpreter;
    const { src, dst } = this.live;
    // A text that is stored without a translation is translated later.
    const live = { src, dst: src ? '' : dst };
    if (src || dst || unheard.length > 0) cards.push({ pairs: [live], t0: this.seconds, changedAt: 0 });
    return spokenDraft({
      kind: 'listen',
      lang_pair: `${from}:${to}`,
      duration_sec: Math.round(this.seconds),
      segments: cards.map(({ pairs, t0 }) => ({ ...whole(pairs), t0: Math.round(t0), t1: Math.round(t0) })),
    });
  }

  unheardSpeech(): UnheardSpeech[] {
    const { unheard: frames, languages: { from, to }, subtitles } = this.interpreter;
    return frames.length > 0 ? [{ at: this.cards.length, understood: subtitles.settled, languages: { from, to }, frames }] : [];
  }

  private connect(earlier?: ReturnType<Interpreter['passOn']>): void {
    const { listenSrc: from, listenDst: to } = talkConfig;
    const aloud = async () => {
      // Asked at each connection. The language of the speaker may have been chosen without the second question.
      if (talkConfig.listenSrc !== this.languages.from && !this.microphone.signal.aborted) this.reconnect();
      return Boolean((this.headset = await connectedHeadset()));
    };
    this.interpreter = new Interpreter({ from, to, aloud }, {
      // Only a new text proves that the service works again: after an error it may still accept a connection.
      onText: () => this.note({ complaint: undefined }),
      onPair: (pair) => this.add(pair),
      // The headset speaks the translation already.
      onTranslated: (text) => this.headset || announce(text, to),
      onAudio: (sound) => this.headset && this.sounds.add(sound),
      onComplaint: (complaint) => this.note({ complaint }),
      onLost: () => {
        this.lostAt ||= Date.now();
        this.note({ line: Date.now() - this.lostAt < OFFLINE_MS ? 'reconnecting' : 'offline' });
      },
      onReady: () => {
        this.lostAt = 0;
        this.note({ line: undefined });
      },
      retryDelay: () => RETRY_MS,
    }, this.signal, earlier);
  }

  private follow(headset: string, isFirst: boolean): void {
    const hadOne = this.headset !== '';
    this.headset = headset;
    if (!isFirst) toast(headset ? `已连接 ${headset}，译文将从耳机播报` : '🎧 耳机已断开 · 改为字幕模式');
    if (!headset) this.sounds.clear();
    else if (!hadOne) this.reconnect();
    this.changed();
  }

  private askForTouch(): void {
    toast('🔇 自动播报被拦截 · 点屏幕任意处开启');
    document.addEventListener('click', () => void this.sounds.unlock(), { capture: true, once: true, signal: this.microphone.signal });
  }
}
