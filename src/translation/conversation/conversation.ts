import { announce, toast } from '../../core';
import { readAloud, stopReading, type ReadOptions } from '../aloud/reading';
import { odJoinSeg } from '../../core/speech/join-segments';
import { spokenDraft, type SessionDraft } from '../sessions/session';
import type { Changed, SpokenTalk } from '../sessions/talk-screen';
import type { UnheardSpeech } from '../sessions/unheard-speech';
import { talkConfig } from '../settings';
import type { Troubles } from '../speech/banner';
import { TalkMicrophone } from '../speech/talk-microphone';
import { talkThroughHeadset } from '../speech/follow-headset';
import { Turn, type Side } from './turn';

type Release = 'sent' | 'cancelled' | 'too-short';

const SHORTEST_MS = 500;
/** The speaker is told by then that nothing was understood. On a slow line the words may still come. */
const NOT_HEARD_MS = 2200;
/** After the last translated text: more may follow, and a sentence is best spoken whole. */
const SPEAK_AFTER_MS = 800;
const RETRY_MS = 1600;
const OFFLINE_MS = 60_000;
const OFFLINE_RETRY_MS = 8000;

/**
 * A conversation of two people with one phone. Each has a push-to-talk key; the translation is spoken after its release. The
 * microphone opens at the first press, and stays open until the signal aborts.
 */
export class Conversation implements SpokenTalk {
  readonly turns: Turn[] = [];
  held: Turn | null = null;
  private readonly microphone: TalkMicrophone;
  troubles: Troubles = {};
  /** The name of the headset; empty without one. */
  headset = '';
  private heldAt = 0;
  /** Released turns whose last audio hasn't been delivered. It comes before the audio of the next turn. */
  private readonly trailing: Turn[] = [];
  private lastDelivery = Promise.resolve();
  private speakTimer = 0;
  /** One entry for each text that is being spoken or waits for its turn. */
  private readonly spoken: Turn[] = [];

  constructor(private readonly changed: Changed, private readonly signal: AbortSignal) {
    this.microphone = new TalkMicrophone({
      onFrame: (frame) => (this.trailing[0] ?? this.held)?.send(frame),
      onLost: () => this.held && void this.openMicrophone(),
      // Ends with the microphone: the voice link of a headset would take the microphone from the next recording.
      onBegin: (open) => void talkThroughHeadset((headset) => {
        this.headset = headset;
        // In a pocket, the phone would go on aloud.
        if (!headset && document.hidden) this.stopSpeaking();
        this.changed();
      }, open),
    }, signal);
    signal.addEventListener('abort', () => {
      this.held = null;
      for (const turn of this.turns) turn.close();
    }, { once: true });
  }

  /** The microphone is open. */
  get listening(): boolean {
    return this.microphone.isOpen;
  }

  /** The turn whose translation is being spoken. */
  get speaking(): Turn | undefined {
    return this.spoken[0];
  }

  private get isCut(): boolean {
    return this.turns.some(({ offlineSince }) => offlineSince > 0);
  }

  /** The outage is so long that no new turn may begin. */
  get isOffline(): boolean {
    return this.turns.some(({ offlineSince }) => offlineSince > 0 && Date.now() - offlineSince > OFFLINE_MS);
  }

  get mayHaveWords(): boolean {
    return this.microphone.hasBegun;
  }

  press(side: Side): void {
    if (this.held || this.signal.aborted) return;
    this.stopSpeaking();
    this.troubles = {};
    this.heldAt = Date.now();
    const turn = new Turn(side, Math.round(this.microphone.seconds), {
      onText: () => this.note(turn.isEmpty ? {} : { complaint: undefined, isNotUnderstood: false }),
      onPair: () => this.changed(true),
      onTranslated: (text) => {
        // Only the newest turn is spoken.
        if (this.turns.at(-1) !== turn) return;
        turn.unspoken = odJoinSeg(turn.unspoken, text);
        this.speakSoon(turn, SPEAK_AFTER_MS);
      },
      onReady: () => this.online(turn),
      onLost: () => this.lost(turn),
      onComplaint: (complaint) => this.note({ complaint }),
      retryDelay: () => (this.isOffline ? OFFLINE_RETRY_MS : RETRY_MS),
    });
    this.held = turn;
    this.turns.push(turn);
    this.changed();
    void this.openMicrophone();
  }

  release(cancelled: boolean): Release | undefined {
    const turn = this.held;
    if (!turn) return undefined;
    this.held = null;
    const tooShort = Date.now() - this.heldAt < SHORTEST_MS;
    if (cancelled || tooShort || !turn.hasSound) {
      this.drop(turn);
      if (cancelled) return 'cancelled';
      if (tooShort) return 'too-short';
      // The microphone wasn't open yet: the system may still be asking the user for it.
      this.note({ isNotUnderstood: true });
      return undefined;
    }
    this.trailing.push(turn);
    this.lastDelivery = this.microphone.delivered();
    void this.lastDelivery.then(() => this.complete(turn));
    this.speakSoon(turn, SPEAK_AFTER_MS);
    setTimeout(() => turn.isEmpty && this.missed(turn), NOT_HEARD_MS);
    this.changed();
    return 'sent';
  }

  /** Speaks a turn again, or stops speaking it. */
  async replay(turn: Turn, control: HTMLElement): Promise<void> {
    if (this.speaking === turn) return stopReading();
    await this.speak(turn, turn.text.dst, { control });
  }

  async end(): Promise<void> {
    this.release(false);
    await this.lastDelivery;
    this.microphone.close();
    this.stopSpeaking();
    const open = this.turns.filter(({ complete }) => !complete);
    await Promise.all(open.map((turn) => this.complete(turn)));
  }

  draft(): SessionDraft {
    return spokenDraft({
      kind: 'conversation',
      lang_pair: this.turns.at(-1)?.languagePair,
      duration_sec: Math.round(this.microphone.seconds),
      // Half a translation may say the opposite. A turn that is stored without one is translated later.
      segments: this.turnsOfNote.map(({ dir, text: { src, dst }, complete, t0 }) => ({ dir, src, dst: complete ? dst : '', t0, t1: t0 })),
    });
  }

  unheardSpeech(): UnheardSpeech[] {
    return this.turnsOfNote.flatMap(({ unheard }, at) => (unheard ? [{ at, ...unheard }] : []));
  }

  private get turnsOfNote(): Turn[] {
    return this.turns.filter((turn) => !turn.isEmpty || turn.unheard);
  }

  private async openMicrophone(): Promise<void> {
    try {
      await this.microphone.open();
      this.changed();
    } catch {
      if (this.microphone.signal.aborted) return;
      const turn = this.held;
      this.held = null;
      // Words before a phone call or a lost headset count.
      if (turn?.hasSound) void this.complete(turn);
      else if (turn) this.drop(turn);
      this.note({ hasNoMicrophone: true });
    }
  }

  private async complete(turn: Turn): Promise<void> {
    if (this.trailing[0] === turn) this.trailing.shift();
    await turn.finish();
    if (this.signal.aborted || !this.turns.includes(turn)) return;
    const isNewest = this.turns.at(-1) === turn;
    if (turn.isEmpty) {
      this.missed(turn);
      this.drop(turn);
    } else {
      // A spoken translation would be heard twice.
      if (talkConfig.subOnly) announce(turn.text.dst, turn.languages.to);
      if (isNewest) this.speakSoon(turn, 0);
    }
    this.changed(true);
  }

  private missed(turn: Turn): void {
    if (this.turns.at(-1) !== turn || this.microphone.signal.aborted) return;
    // The audio hasn't been sent yet.
    if (turn.offlineSince > 0) return this.lost(turn);
    this.note({ isNotUnderstood: true });
  }

  private drop(turn: Turn): void {
    turn.close();
    this.turns.splice(this.turns.indexOf(turn), 1);
    this.note(this.isCut ? {} : { line: undefined });
  }

  /** The microphone would hear the voice of the phone. */
  private stopSpeaking(): void {
    clearTimeout(this.speakTimer);
    for (const turn of this.turns) turn.unspoken = '';
    stopReading();
  }

  private speakSoon(turn: Turn, ms: number): void {
    clearTimeout(this.speakTimer);
    if (this.held || talkConfig.subOnly || this.microphone.signal.aborted) return;
    this.speakTimer = window.setTimeout(() => {
      const text = turn.unspoken;
      turn.unspoken = '';
      if (text) void this.speak(turn, text, { queue: true, inHeadset: () => this.headset !== '' });
    }, ms);
  }

  private async speak(turn: Turn, text: string, options: ReadOptions): Promise<void> {
    const reading = readAloud(text, { ...options, language: turn.languages.to });
    this.spoken.push(turn);
    this.changed();
    await reading;
    this.spoken.splice(this.spoken.indexOf(turn), 1);
    this.changed();
  }

  private lost(turn: Turn): void {
    turn.offlineSince ||= Date.now();
    this.note({ line: this.isOffline ? 'offline' : 'reconnecting' });
  }

  private online(turn: Turn): void {
    if (!turn.offlineSince) return;
    const wasOffline = this.isOffline;
    turn.offlineSince = 0;
    if (this.isCut) return;
    this.note({ line: undefined });
    if (wasOffline && !this.microphone.signal.aborted) toast('网络已恢复，可继续对话');
  }

  private note(change: Troubles): void {
    Object.assign(this.troubles, change);
    this.changed();
  }
}
