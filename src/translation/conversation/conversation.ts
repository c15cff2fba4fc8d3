import { announce, toast } from '../../core';
import { readAloud, stopReading } from '../aloud/reading';
import { odJoinSeg } from '../../core/speech/join-segments';
import { spokenDraft, type SessionDraft } from '../sessions/session';
import type { SpokenTalk } from '../sessions/talk-screen';
import type { UnheardSpeech } from '../sessions/unheard-speech';
import { talkConfig } from '../settings';
import type { Troubles } from '../speech/banner';
import { TalkMicrophone } from '../speech/talk-microphone';
import { watchHeadset } from '../speech/watch-headset';
import { Turn, type Side } from './turn';

type Release = 'sent' | 'cancelled' | 'too-short';

const SHORTEST_MS = 500;
/** After this the speaker is told that nothing was understood; on a slow line the words may still come. */
const NOT_HEARD_MS = 2200;
/** After the last translated words: more may follow, and a sentence is best spoken whole. */
const SPEAK_AFTER_MS = 800;
const RETRY_MS = 1600;
const OFFLINE_MS = 60_000;
const OFFLINE_RETRY_MS = 8000;

/**
 * Two people and one phone: whoever holds a key is heard, and what they said is spoken in the other language once the
 * key is free. The microphone opens at the first press and stays open until the signal aborts.
 */
export class Conversation implements SpokenTalk {
  readonly turns: Turn[] = [];
  held: Turn | null = null;
  private readonly microphone: TalkMicrophone;
  troubles: Troubles = {};
  /** What is being spoken. */
  speaking: Turn | null = null;
  /** The other person's words are heard in it; empty without one. */
  headset = '';
  private heldAt = 0;
  /** Released a moment ago. The end of what was said is still on its way here, ahead of whatever the next one says. */
  private readonly trailing: Turn[] = [];
  private lastPiece = Promise.resolve();
  private speakTimer = 0;

  constructor(private readonly changed: () => void, private readonly signal: AbortSignal) {
    this.microphone = new TalkMicrophone({
      onFrame: (frame) => (this.trailing[0] ?? this.held)?.send(frame),
      onLost: () => this.held && void this.openMicrophone(),
      // No longer than the microphone is open: a recording that begins next mustn't lose its own to the headset's.
      onBegin: (open) => void watchHeadset((headset) => {
        this.headset = headset;
        this.changed();
      }, open),
    }, signal);
    signal.addEventListener('abort', () => {
      this.held = null;
      for (const turn of this.turns) turn.close();
    }, { once: true });
  }

  /** Whoever holds a key is heard. */
  get listening(): boolean {
    return this.microphone.isOpen;
  }

  private get isCut(): boolean {
    return this.turns.some(({ offlineSince }) => offlineSince > 0);
  }

  /** No connection for so long that nobody should go on speaking. */
  get isOffline(): boolean {
    return this.turns.some(({ offlineSince }) => offlineSince > 0 && Date.now() - offlineSince > OFFLINE_MS);
  }

  get mayHaveWords(): boolean {
    return this.microphone.hasBegun;
  }

  get finished(): number {
    return this.turns.reduce((sum, turn) => sum + turn.finished, 0);
  }

  press(side: Side): void {
    if (this.held || this.signal.aborted) return;
    this.hush();
    this.troubles = {};
    this.heldAt = Date.now();
    const turn = new Turn(side, Math.round(this.microphone.seconds), {
      onText: () => this.note(turn.isEmpty ? {} : { complaint: undefined, isUnheard: false }),
      onTranslated: (text) => {
        // Once the next one speaks, nobody waits for the voice any more.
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
      return cancelled ? 'cancelled' : tooShort ? 'too-short' : undefined;
    }
    this.trailing.push(turn);
    this.lastPiece = this.microphone.delivered();
    void this.lastPiece.then(() => this.complete(turn));
    this.speakSoon(turn, SPEAK_AFTER_MS);
    setTimeout(() => turn.isEmpty && this.missed(turn), NOT_HEARD_MS);
    this.changed();
    return 'sent';
  }

  /** Reads a turn once more, or stops reading it. */
  async replay(turn: Turn, control: HTMLElement): Promise<void> {
    if (this.speaking === turn) return stopReading();
    await this.speak(turn, turn.text.dst, { control });
  }

  async end(): Promise<void> {
    this.release(false);
    await this.lastPiece;
    this.microphone.close();
    this.hush();
    const open = this.turns.filter(({ complete }) => !complete);
    await Promise.all(open.map((turn) => this.complete(turn)));
  }

  draft(): SessionDraft {
    return spokenDraft({
      kind: 'conversation',
      lang_pair: `${talkConfig.langMe}:${talkConfig.langThem}`,
      duration_sec: Math.round(this.microphone.seconds),
      segments: this.turnsOfNote.map(({ dir, text, t0 }) => ({ dir, ...text, t0, t1: t0 })),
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
      // What was said before a call or a headset took the microphone away counts.
      if (turn?.hasSound) void this.complete(turn);
      else if (turn) this.drop(turn);
      this.note({ isDeaf: true });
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
      // What is spoken aloud would be heard twice at once.
      if (talkConfig.subOnly) announce(turn.text.dst, turn.languages.to);
      if (isNewest) this.speakSoon(turn, 0);
    }
    this.changed();
  }

  private missed(turn: Turn): void {
    if (this.turns.at(-1) !== turn || this.microphone.signal.aborted) return;
    // Nobody has heard it yet.
    if (turn.offlineSince > 0) return this.lost(turn);
    this.note({ isUnheard: true });
  }

  private drop(turn: Turn): void {
    turn.close();
    this.turns.splice(this.turns.indexOf(turn), 1);
    this.note(this.isCut ? {} : { line: undefined });
  }

  /** Whoever speaks now must not be talked over, nor hear the phone's own voice recorded. */
  private hush(): void {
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
      if (text) void this.speak(turn, text, { queue: true });
    }, ms);
  }

  private async speak(turn: Turn, text: string, options: { queue?: boolean; control?: HTMLElement }): Promise<void> {
    const reading = readAloud(text, { ...options, language: turn.languages.to });
    this.speaking = turn;
    this.changed();
    await reading;
    if (this.speaking === turn) this.speaking = null;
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
