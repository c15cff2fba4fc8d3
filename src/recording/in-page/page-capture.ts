import { within } from '../../net';
import { captions } from '../captions';
import type { Capture } from '../capture';
import type { RecordingSession } from '../session';
import { draftOf } from '../upload';
import { Microphone } from './microphone';
import { StoredSound } from './stored-sound';

const SLICE_MS = 1000;
/** Some phones' recorders never say that they have ended. All but the last moment is here by then. */
const END_MS = 5000;
/** Marks and captions are written down this often; the sound itself with every slice. */
const SLICES_PER_NOTE = 5;
/** Some browsers need a second or two until sound reaches their recorder, others may not say when it does. */
const START_MS = 3000;
/** A slice comes every second, perhaps a little late. */
const SILENT_MS = 10_000;
const WORDS = { recording: 'recording', paused: 'paused', inactive: 'ended' } as const;
const WEBM = ['audio/webm;codecs=opus', 'audio/webm'];
const MP4 = ['audio/mp4;codecs=mp4a.40.2', 'audio/mp4'];
/** Newer iPhones say that they record both. What has always played again there comes first. */
const MIME_TYPES = /Apple/.test(navigator.vendor) ? [...MP4, ...WEBM] : [...WEBM, ...MP4];

export interface MicrophoneWatcher {
  /** The recorder does something else, perhaps by itself. */
  changed(): void;
  /** The system has taken the microphone away for a while (a call), or given it back. */
  heldBySystem(): void;
}

export const canRecordInPage = () => typeof MediaRecorder !== 'undefined' && Boolean(navigator.mediaDevices?.getUserMedia);

/** Records the microphone in the page, and writes it to disk as it comes. */
export class PageCapture implements Capture {
  readonly nativeId = '';
  readonly microphone: MediaStream;
  private readonly recorder: MediaRecorder;
  private readonly ended: Promise<void>;
  private asked = false;
  private sound: StoredSound | null = null;
  private heardAt = performance.now();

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

  /** Resolves when sound is recorded. */
  async begin(session: RecordingSession, watcher: MicrophoneWatcher): Promise<void> {
    const { recorder } = this;
    const begun = new Promise((resolve) => recorder.addEventListener('start', resolve, { once: true }));
    // Once it has ended, the captions may be those of the next recording.
    const draft = () => draftOf({ draft: this.asked ? session.draft : captions.text() });
    const notes = () => ({ marks: [...session.marks], draft: draft(), language: session.language, hasEnded: this.asked });
    const { clientRef, owner } = session;
    const sound = new StoredSound({ id: clientRef, clientRef, owner, mimeType: recorder.mimeType || 'audio/webm', ...notes() });
    this.sound = sound;
    session.copy = sound;
    let slices = 0;
    recorder.addEventListener('dataavailable', ({ data }) => {
      if (data.size > 0) {
        this.heardAt = performance.now();
        sound.add(data, session.seconds());
      }
      if (this.asked || session.recorder.isPaused || ++slices % SLICES_PER_NOTE === 0) sound.note(notes());
    });
    // A recorder ends by itself when its microphone does; what it has recorded until then is kept.
    for (const change of ['pause', 'resume', 'stop']) recorder.addEventListener(change, () => this.asked || watcher.changed());
    const [track] = this.microphone.getAudioTracks();
    track?.addEventListener('ended', () => this.stopRecorder());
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

  canTell(): boolean {
    return true;
  }

  /** A recorder whose sound engine a call has stopped still says that it records. */
  async ask(): ReturnType<Capture['ask']> {
    const { state } = this.recorder;
    const isHeard = performance.now() - this.heardAt < SILENT_MS || this.microphone.getAudioTracks()[0]?.muted;
    return state === 'recording' && !isHeard ? undefined : { word: WORDS[state] };
  }

  async pause(): Promise<void> {
    this.recorder.pause();
    // A pause may last, and the page be killed in it: the last second is stored now.
    this.recorder.requestData();
  }

  async resume(): Promise<void> {
    this.recorder.resume();
    this.heardAt = performance.now();
  }

  /** Ends the recording and gives all of its sound; may be asked again when the disk didn't give its part. It stays on disk until the session forgets it. */
  async stop(): ReturnType<StoredSound['whole']> {
    await this.end();
    return this.sound!.whole();
  }

  async discard(): Promise<void> {
    await this.end();
    void this.sound!.drop();
  }

  private async end(): Promise<void> {
    this.asked = true;
    this.stopRecorder();
    await within(END_MS, this.ended).catch(() => undefined);
    this.source.close();
  }

  private stopRecorder(): void {
    if (this.recorder.state !== 'inactive') this.recorder.stop();
  }
}
