import { within } from '../../net';
import type { Capture } from '../capture';
import type { RecordingSession } from '../session';
import { cutLiveText } from '../upload';
import { Microphone } from './microphone';
import { StoredSound } from './stored-sound';

const SLICE_MS = 1000;
/** Some phones' recorders never fire "stop". By then only the last moment of sound is missing. */
const END_MS = 5000;
/** An unfinished sentence of the captions is stored with every fifth slice. */
const SLICES_PER_NOTE = 5;
/** Some browsers take a second or two until sound reaches their recorder, others may never fire "start". */
const START_MS = 3000;
/** Slices arrive every second, some a little late: after this time the recorder counts as silent. */
const SILENT_MS = 10_000;
const STATES = { recording: 'recording', paused: 'paused', inactive: 'ended' } as const;
const WEBM = ['audio/webm;codecs=opus', 'audio/webm'];
const MP4 = ['audio/mp4;codecs=mp4a.40.2', 'audio/mp4'];
/** Newer iPhones support both formats; MP4 is the one that plays on all of them. */
const MIME_TYPES = /Apple/.test(navigator.vendor) ? [...MP4, ...WEBM] : [...WEBM, ...MP4];

interface MicrophoneWatcher {
  /** The recorder has changed its state, perhaps unasked. */
  changed(): void;
  /** The system has muted the microphone, for a call, say, or unmuted it. */
  heldBySystem(): void;
}

export const canRecordInPage = () => typeof MediaRecorder !== 'undefined' && Boolean(navigator.mediaDevices?.getUserMedia);

/** Records the microphone in the page, and stores each slice on disk. */
export class PageCapture implements Capture {
  readonly nativeId = '';
  readonly microphone: MediaStream;
  private readonly recorder: MediaRecorder;
  private readonly ended: Promise<void>;
  private isEnding = false;
  private sound: StoredSound | null = null;
  private heardAt = performance.now();
  /** Stores the session's marks and captions, for the case that the page is killed. */
  note: () => void = () => undefined;

  static async open(): Promise<PageCapture> {
    const microphone = await Microphone.open();
    try {
      return new PageCapture(microphone);
    } catch (error) {
      microphone.close();
      throw error;
    }
  }

  private constructor(private readonly source: Microphone) {
    this.microphone = source.stream;
    const mimeType = MIME_TYPES.find((type) => MediaRecorder.isTypeSupported(type));
    this.recorder = new MediaRecorder(source.recorded, mimeType ? { mimeType, audioBitsPerSecond: 64_000 } : {});
    this.ended = new Promise((resolve) => this.recorder.addEventListener('stop', () => resolve(), { once: true }));
  }

  /** Resolves once the recorder receives sound. */
  async begin(session: RecordingSession, watcher: MicrophoneWatcher): Promise<void> {
    const { recorder } = this;
    const begun = new Promise((resolve) => recorder.addEventListener('start', resolve, { once: true }));
    const { clientRef, owner } = session;
    const notes = () => ({
      marks: [...session.marks],
      draft: cutLiveText(session.liveText),
      language: session.language,
      recordedAt: new Date(),
      hasEnded: this.isEnding,
    });
    const sound = new StoredSound({ id: clientRef, clientRef, owner, mimeType: recorder.mimeType || 'audio/webm', ...notes() });
    this.sound = sound;
    this.note = () => sound.note(notes());
    session.copy = sound;
    let slices = 0;
    /** The recording's length at the last slice that didn't follow a silence. */
    let heardSec = 0;
    recorder.addEventListener('dataavailable', ({ data }) => {
      if (data.size > 0) {
        if (performance.now() - this.heardAt < SILENT_MS) heardSec = session.seconds();
        this.heardAt = performance.now();
        sound.add(data, heardSec);
      }
      if (this.isEnding || session.recorder.isPaused || ++slices % SLICES_PER_NOTE === 0) this.note();
    });
    // The recorder stops with its microphone; the sound until then is kept.
    for (const change of ['pause', 'resume', 'stop']) recorder.addEventListener(change, () => this.isEnding || watcher.changed());
    const [track] = this.microphone.getAudioTracks();
    track?.addEventListener('ended', () => {
      // While a laptop sleeps, the clock may go on. At its waking, one more slice can come before this event.
      if (session.seconds() > heardSec + SILENT_MS / 1000) session.setClock(heardSec);
      this.stopRecorder();
    });
    track?.addEventListener('mute', () => watcher.heldBySystem());
    track?.addEventListener('unmute', () => watcher.heldBySystem());
    try {
      recorder.start(SLICE_MS);
    } catch (error) {
      this.source.close();
      void sound.drop();
      throw error;
    }
    await within(START_MS, Promise.race([begun, this.ended])).catch(() => undefined);
  }

  level(): number {
    return this.source.level();
  }

  canReport(): boolean {
    return true;
  }

  /** Undefined while no slices arrive: after a call has suspended the audio engine, the recorder still claims to record. */
  async report(): ReturnType<Capture['report']> {
    const { state } = this.recorder;
    const isHeard = performance.now() - this.heardAt < SILENT_MS || this.microphone.getAudioTracks()[0]?.muted;
    return state === 'recording' && !isHeard ? undefined : { state: STATES[state] };
  }

  async pause(): Promise<void> {
    this.recorder.pause();
    // The page may be killed during the pause: the last second is stored now.
    this.recorder.requestData();
  }

  async resume(): Promise<void> {
    this.recorder.resume();
    this.heardAt = performance.now();
  }

  /**
   * Ends the recording and resolves with all of its sound. May be called again after the disk has failed. The sound stays on
   * disk until the session's copy is dropped.
   */
  async stop(): ReturnType<StoredSound['whole']> {
    await this.end();
    return this.sound!.whole();
  }

  async discard(): Promise<void> {
    await this.end();
    void this.sound!.drop();
  }

  private async end(): Promise<void> {
    this.isEnding = true;
    this.stopRecorder();
    await within(END_MS, this.ended).catch(() => undefined);
    this.source.close();
  }

  private stopRecorder(): void {
    if (this.recorder.state !== 'inactive') this.recorder.stop();
  }
}
