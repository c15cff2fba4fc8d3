import { emit, latest, on, type Recording } from '../core';
import { beginSound } from '../core/media';
import { API, holdReload, KestroAuth, loadItem, saveItem, whenUserLeaves } from '../net';
import { tellFailure } from './failure-text';
import { hasAudio } from './content/minutes';
import { afterSilence } from './content/silence';
import { DownloadedAudio } from './downloaded-audio';

// A single audio element plays all recordings, so two of them never play at once, and playback continues while another
// tab or view is shown.

declare module '../core/events' {
  interface AppEvents {
    /** Playback has started, paused, moved or changed its speed. */
    'playback-changed': void;
  }
}

export const SPEEDS = [1, 1.25, 1.5, 2] as const;
const SKIP_SILENCE = 'kx_skip_silence';

class Player {
  speed: number = SPEEDS[0];
  skipSilence = loadItem(SKIP_SILENCE) === '1';
  /** The recording loaded in the audio element. */
  private record: Recording | null = null;
  /** The element loses its own position whenever its address changes. */
  private position = 0;
  /** Set while the user wants playback, even if the address is being renewed. Holds back a reload for a new version. */
  private allowReload?: () => void;
  private starting = false;
  /** Pausing, another recording or a newer start cancels a start that is under way. */
  private readonly starts = latest();
  /** The position at the last renewal of the address. If reading fails there again, playback is given up. */
  private renewedAt = -1;
  private readonly audio = new Audio();
  /** Addresses of audio on this device, by recording. */
  private readonly localAudio = new Map<string, string>();
  /** The address that the present sound was loaded from. */
  private address?: string;
  /** The real duration, known once the file was downloaded or played to its end. The service's figure may be wrong. */
  private ownLength?: number;
  /** Replaces the stream after a seek beyond the part in which the engine can move. */
  private downloaded?: DownloadedAudio;

  constructor() {
    const { audio } = this;
    audio.preload = 'none';
    audio.addEventListener('loadedmetadata', () => {
      if (this.downloaded && Number.isFinite(audio.duration)) this.ownLength = audio.duration;
      // In a file without an index, such as Firefox's older recordings, any seek ends playback in Chromium.
      if (this.position > 0) this.applyPosition();
    });
    audio.addEventListener('ended', () => {
      this.ownLength = audio.currentTime;
      emit('playback-changed');
    });
    audio.addEventListener('timeupdate', () => this.followTime());
    // The system pauses playback too, for a call or an unplugged headset. The end of the audio also fires `pause`.
    audio.addEventListener('pause', () => {
      if (audio.paused && !this.starting) this.wanted = false;
      emit('playback-changed');
    });
    // Headset keys and the lock screen resume playback without the page.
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

  /** The recording that is playing. */
  get playing(): Recording | undefined {
    return this.wanted ? this.record! : undefined;
  }

  isPlaying({ id }: Recording): boolean {
    return this.playing?.id === id;
  }

  /** True if the recording has been started or moved, also to its beginning: its play bar is then shown on every tab. */
  isInUse({ id }: Recording): boolean {
    return this.record?.id === id;
  }

  positionIn({ id }: Recording): number {
    return this.record?.id === id ? this.position : 0;
  }

  /** For a file without a duration in its head, the element reports the part that it has read. */
  lengthOf(record: Recording): number {
    const said = record.duration_sec ?? 0;
    if (this.record?.id !== record.id) return said;
    if (this.ownLength) return this.ownLength;
    const known = this.audio.duration;
    return Number.isFinite(known) && known > 0.9 * said ? known : said;
  }

  /** Moves the position; playback neither starts nor stops. */
  seek(record: Recording, second: number): void {
    this.select(record);
    this.position = Math.min(Math.max(0, second), this.lengthOf(record) || Math.max(0, second));
    if (this.audio.readyState > 0) this.applyPosition();
    emit('playback-changed');
  }

  /** Rejects if the audio can't be read. The next start uses a fresh address. */
  async play(record: Recording): Promise<void> {
    this.select(record);
    // At the end, playback starts from the beginning. An unknown duration (0) has no end.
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
    // No audio was arriving: the connection may be dead, so the next start opens a new one.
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

  /** Plays a recording from this device until `dropLocalAudio`; afterwards from the service. The same sound goes on. */
  useLocalAudio(id: string, url: string): void {
    if (this.record?.id === id && this.address && this.address !== url) this.reset();
    this.localAudio.set(id, url);
  }

  dropLocalAudio(id: string): void {
    this.localAudio.delete(id);
  }

  /** Called when the screen is left, or playback is stopped after that: stops a download that no playback needs. */
  leave(): void {
    if (!this.wanted && !this.audio.getAttribute('src')) this.dropSound();
  }

  /** Unloads a recording, so that headset keys can't resume it either. */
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
    this.address = undefined;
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
      // After an error, `play()` never settles in Firefox.
      if (audio.getAttribute('src') && !audio.error) {
        // The address may have expired during the pause.
        await this.playElement().catch(() => this.startAnew(isNewest));
      } else {
        await this.startAnew(isNewest);
      }
    } finally {
      if (isNewest()) this.starting = false;
    }
  }

  /** Loads the audio from a fresh address, which contains the access token. */
  private async startAnew(isNewest: () => boolean): Promise<void> {
    const { audio, record } = this;
    await KestroAuth.freshAccess();
    if (!record || !isNewest()) return;
    const address = (this.address = this.localAudio.get(record.id) ?? API.audioGet(record.id));
    const source = this.downloaded ? await this.downloaded.from(address) : address;
    if (!isNewest()) return;
    audio.src = source;
    audio.defaultPlaybackRate = this.speed;
    await this.playElement();
  }

  /** `play()` never settles if reading fails right after a seek: the `error` event then rejects the start. */
  private playElement(): Promise<void> {
    const { audio } = this;
    const answered = new AbortController();
    const failed = new Promise<never>((_, reject) => {
      audio.addEventListener('error', () => reject(audio.error), { signal: answered.signal });
    });
    return Promise.race([audio.play(), failed]).finally(() => answered.abort());
  }

  /** iPhones can seek in a recorder's file only as far as they have read. Beyond that, the file is downloaded completely. */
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

  /** Continues at the same position with a new address, because the token may have expired while playing. */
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

// Deleted recordings, and those of a user who has signed out, stop playing.
whenUserLeaves(() => player.forget());
on('record-hidden', ({ id }) => player.forget(id));

/** Starts or pauses a recording, with a message if its audio can't be read. */
export async function togglePlayback(record: Recording): Promise<void> {
  if (player.isPlaying(record)) player.pause();
  else await playOr(record, UNREADABLE);
}

export async function playOr(record: Recording, failure: string): Promise<void> {
  if (hasAudio(record)) await player.play(record).catch(() => tellFailure(record.id, failure));
}
