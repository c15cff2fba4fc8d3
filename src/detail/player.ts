import { emit, latest, on, type Recording } from '../core';
import { beginSound } from '../core/media';
import { API, holdReload, KestroAuth, loadItem, saveItem, whenUserLeaves } from '../net';
import { tellFailure } from './failure-text';
import { hasAudio } from './content/minutes';
import { afterSilence } from './content/silence';
import { DownloadedAudio } from './downloaded-audio';

// One audio element for the whole detail: two recordings never sound at once, and playback goes on while another tab
// or view is shown.

declare module '../core/events' {
  interface AppEvents {
    /** Playing, paused, moved, or at another speed. */
    'playback-changed': void;
  }
}

export const SPEEDS = [1, 1.25, 1.5, 2] as const;
const SKIP_SILENCE = 'kx_skip_silence';

class Player {
  speed: number = SPEEDS[0];
  skipSilence = loadItem(SKIP_SILENCE) === '1';
  /** The recording that the element belongs to. */
  private record: Recording | null = null;
  /** Kept apart from the element, which forgets it whenever its address changes. */
  private position = 0;
  /** Set while the user wants to hear it, also while the address is being renewed: a new version waits that long. */
  private allowReload?: () => void;
  private starting = false;
  /** Pausing, another recording or a newer start end a start that is under way. */
  private readonly starts = latest();
  /** Where the address was last renewed: a sound that can't be read there either is given up. */
  private renewedAt = -1;
  private readonly audio = new Audio();
  /** Sound that is on this device, by recording. */
  private readonly localAudio = new Map<string, string>();
  /** How long the sound is, once it has been read or heard to its end: the service's figure may be wrong. */
  private ownLength?: number;
  /** In place of the streamed sound, once the user has gone where the engine can't follow in that. */
  private downloaded?: DownloadedAudio;

  constructor() {
    const { audio } = this;
    audio.preload = 'none';
    audio.addEventListener('loadedmetadata', () => {
      if (this.downloaded && Number.isFinite(audio.duration)) this.ownLength = audio.duration;
      this.applyPosition();
    });
    audio.addEventListener('ended', () => {
      this.ownLength = audio.currentTime;
      emit('playback-changed');
    });
    audio.addEventListener('timeupdate', () => this.followTime());
    // The system pauses too: a call, a headset that is pulled out. An ended sound pauses as well.
    audio.addEventListener('pause', () => {
      if (audio.paused && !this.starting) this.wanted = false;
      emit('playback-changed');
    });
    // It also plays on, as a headset's key or the lock screen wants it.
    audio.addEventListener('play', () => {
      if (audio.paused || this.wanted) return;
      this.wanted = true;
      beginSound(this.pause);
      emit('playback-changed');
    });
    audio.addEventListener('error', () => void this.recover());
  }

  private get wanted(): boolean {
    return this.allowReload !== undefined;
  }

  private set wanted(wanted: boolean) {
    const release = this.allowReload;
    this.allowReload = wanted ? (release ?? holdReload('playback')) : undefined;
    if (!wanted) release?.();
  }

  /** The recording that sounds. */
  get playing(): Recording | undefined {
    return this.wanted ? this.record! : undefined;
  }

  isPlaying({ id }: Recording): boolean {
    return this.playing?.id === id;
  }

  /** Somebody has started or moved it: it must be easy to stop wherever they go. */
  isInUse(record: Recording): boolean {
    return this.isPlaying(record) || this.positionIn(record) > 0;
  }

  positionIn({ id }: Recording): number {
    return this.record?.id === id ? this.position : 0;
  }

  /** A file whose head names no length is as long for its element as what has been read of it. */
  lengthOf(record: Recording): number {
    const said = record.duration_sec ?? 0;
    if (this.record?.id !== record.id) return said;
    if (this.ownLength) return this.ownLength;
    const known = this.audio.duration;
    return Number.isFinite(known) && known > 0.9 * said ? known : said;
  }

  /** Moves without starting or stopping. */
  seek(record: Recording, second: number): void {
    this.select(record);
    this.position = Math.min(Math.max(0, second), this.lengthOf(record) || Math.max(0, second));
    if (this.audio.readyState > 0) this.applyPosition();
    emit('playback-changed');
  }

  /** Rejects when the sound can't be read; the next start then uses a fresh address. */
  async play(record: Recording): Promise<void> {
    this.select(record);
    // From its end there is nothing to hear; without a length nobody knows where that is.
    const length = this.lengthOf(record);
    if (length > 0 && this.position >= length) this.seek(record, 0);
    this.wanted = true;
    beginSound(this.pause);
    emit('playback-changed');
    const isNewest = this.starts.begin();
    try {
      await this.start(isNewest);
    } catch (error) {
      if (!isNewest()) return;
      this.giveUp();
      throw error;
    }
  }

  readonly pause = (): void => {
    if (!this.wanted) return;
    this.halt();
    this.audio.pause();
    // No sound was coming: its line may be dead, so the next start asks anew.
    if (this.audio.readyState < HTMLMediaElement.HAVE_FUTURE_DATA) this.unload();
    emit('playback-changed');
  };

  setSpeed(speed: number): void {
    this.speed = speed;
    this.audio.defaultPlaybackRate = this.audio.playbackRate = speed;
    emit('playback-changed');
  }

  toggleSkipSilence(): void {
    this.skipSilence = !this.skipSilence;
    saveItem(SKIP_SILENCE, this.skipSilence ? '1' : '0');
    emit('playback-changed');
  }

  /** Plays a recording from this phone until its sound is taken back; then the service has it. */
  useLocalAudio(id: string, url: string): void {
    if (this.record?.id === id) this.reset();
    this.localAudio.set(id, url);
  }

  dropLocalAudio(id: string): void {
    this.localAudio.delete(id);
  }

  /** The user has left: what only waits for them isn't read on. */
  leave(): void {
    if (!this.wanted && !this.audio.getAttribute('src')) this.dropSound();
  }

  /** Not even a headset's key can have it back. */
  forget(id = this.record?.id): void {
    if (this.record?.id !== id) return;
    this.reset();
    this.record = null;
    emit('playback-changed');
  }

  private reset(): void {
    this.halt();
    this.position = 0;
    this.ownLength = undefined;
    this.dropSound();
  }

  private select(record: Recording): void {
    const isOther = this.record?.id !== record.id;
    this.record = record;
    if (isOther) this.reset();
  }

  private halt(): void {
    this.starts.begin();
    this.starting = false;
    this.wanted = false;
  }

  private async start(isNewest: () => boolean): Promise<void> {
    const { audio } = this;
    this.starting = true;
    try {
      if (audio.getAttribute('src')) {
        // The address may have grown too old since the last pause.
        await this.playElement().catch(() => this.startAnew(isNewest));
      } else {
        await this.startAnew(isNewest);
      }
    } finally {
      if (isNewest()) this.starting = false;
    }
  }

  /** The address carries the access token, which must be valid at this moment. */
  private async startAnew(isNewest: () => boolean): Promise<void> {
    const { audio, record } = this;
    await KestroAuth.freshAccess();
    if (!record || !isNewest()) return;
    const address = this.localAudio.get(record.id) ?? API.audioGet(record.id);
    const source = this.downloaded ? await this.downloaded.from(address) : address;
    if (!isNewest()) return;
    audio.src = source;
    audio.defaultPlaybackRate = this.speed;
    await this.playElement();
  }

  /** The element leaves a start unanswered when reading fails at a place that it was just moved to. */
  private playElement(): Promise<void> {
    const { audio } = this;
    const answered = new AbortController();
    const failed = new Promise<never>((_, reject) => {
      audio.addEventListener('error', () => reject(audio.error), { signal: answered.signal });
    });
    return Promise.race([audio.play(), failed]).finally(() => answered.abort());
  }

  /** iPhones know a recorder's file only as far as they have read it: whoever wants to go beyond that gets it whole. */
  private applyPosition(): void {
    const { audio, position, record } = this;
    const isBeyond = position > audio.duration && this.lengthOf(record!) > audio.duration;
    if (this.downloaded || !isBeyond) {
      audio.currentTime = position;
      return;
    }
    this.dropSound();
    this.downloaded = new DownloadedAudio();
    if (this.wanted) void this.resume();
  }

  private dropSound(): void {
    this.downloaded?.drop();
    this.downloaded = undefined;
    this.unload();
  }

  private unload(): void {
    this.audio.removeAttribute('src');
    this.audio.load();
  }

  private giveUp(): void {
    this.halt();
    this.dropSound();
    emit('playback-changed');
  }

  /** A token that ran out while playing: go on from the same place with a new one. */
  private async recover(): Promise<void> {
    if (!this.wanted || this.starting) return;
    const isStuck = Math.abs(this.position - this.renewedAt) < 1;
    this.renewedAt = this.position;
    await (isStuck ? this.fail() : this.resume());
  }

  private async resume(): Promise<void> {
    const isNewest = this.starts.begin();
    await this.start(isNewest).catch(() => (isNewest() ? this.fail() : undefined));
  }

  private async fail(): Promise<void> {
    this.giveUp();
    if (this.record) await tellFailure(this.record.id, UNREADABLE);
  }

  private followTime(): void {
    const { audio, record } = this;
    if (audio.readyState === 0) return;
    this.position = audio.currentTime;
    const next = this.skipSilence && !audio.paused ? afterSilence(record?.segments ?? [], this.position) : undefined;
    if (next !== undefined) {
      this.position = next;
      this.applyPosition();
    }
    emit('playback-changed');
  }
}

const UNREADABLE = '暂时读不到这段音频，原音仍在';

export const player = new Player();

// A recording that is gone, or a user who has left, isn't heard any longer.
whenUserLeaves(() => player.forget());
on('record-deleted', ({ id }) => player.forget(id));

/** Starts or stops a recording, and says so when its sound can't be read. */
export async function togglePlayback(record: Recording): Promise<void> {
  if (player.isPlaying(record)) player.pause();
  else await playOr(record, UNREADABLE);
}

export async function playOr(record: Recording, failure: string): Promise<void> {
  if (hasAudio(record)) await player.play(record).catch(() => tellFailure(record.id, failure));
}
