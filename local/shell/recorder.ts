/*
 * Records the microphone in slices of half a second that go into the database at once, so a
 * session can be put together again after its page is gone. `start` sets the one `running`
 * recording, `pause` and `resume` keep its clock, and `stop` clears it, waits for the last writes
 * and lets `finish` mark the session as ready. `soundOf` joins the slices for playback, upload and
 * recovery, and `discard` removes them. The operations that can have a fault go through `faulty`,
 * which looks at `window.localShell` on each call.
 */
import { openDB, type DBSchema } from 'idb';
import type { InjectedBridge, NativeRecordingInfo, RecoverableSession } from '../../src/shell/types';
import { capturePcm } from '../../src/core/media/pcm-capture';
import { send } from './client';
import { passOn } from './sound-events';

// Imitates the shell's recorder with the real microphone. Its sessions are stored in a database, and outlive a killed page.

interface Schema extends DBSchema {
  sessions: { key: string; value: RecoverableSession };
  /**
   * The growing keys keep the slices in the order of recording; the index finds those of one
   * session.
   */
  slices: { key: number; value: { id: string; sound: Blob }; indexes: { id: string } };
}

const database = openDB<Schema>('local-shell-recorder', 1, {
  upgrade(db) {
    db.createObjectStore('sessions', { keyPath: 'id' });
    db.createObjectStore('slices', { autoIncrement: true }).createIndex('id', 'id');
  },
});

type Operation = 'startRecording' | 'stopRecording' | 'pauseRecording' | 'resumeRecording' | 'uploadRecording' | 'recoverRecording';
/** "hang" delays the answer until the fault is removed. */
type Fault = 'reject' | 'empty' | 'refuse' | 'hang';

declare global {
  interface Window {
    /** Faults of the shell, for tests and manual trials: `localShell.faults.stopRecording = 'reject'`. */
    localShell: {
      faults: { [operation in Operation]?: Fault };
      warn(code: string, message?: string): void;
      /** Replaces the recorder's sound by silence, or restores it. The recorder continues. */
      silence(isSilent: boolean): void;
      loseRecorder(): void;
    };
  }
}

window.localShell = {
  faults: {},
  // Ends the recorder like the system does. The recording stays unfinished.
  loseRecorder() {
    // The last slice is still written, as its listener holds the recording itself and not
    // `running`. The stored state remains 'recording', which `listRecoverable` reports as
    // 'interrupted'.
    running?.recorder.stop();
    running?.end();
    running = null;
  },
  warn(code, message) {
    // These warnings mean that the recorder has lost its microphone. It stays paused until the user resumes.
    if (['AUDIO_FOCUS_LOST', 'AUDIO_ROUTE_CHANGED', 'CAPTURE_SILENCED', 'CAPTURE_FAILED'].includes(code)) pause();
    // Comes after the pause, so a listener that asks for the status already sees it.
    tell(code, message);
  },
  silence(isSilent) {
    for (const track of running?.microphone.getAudioTracks() ?? []) track.enabled = !isSilent;
    // Calls `tell`, not `warn`, because `warn` would pause the recorder for this code.
    if (isSilent) tell('CAPTURE_SILENCED', '麦克风被其他应用占用');
  },
};

function tell(code: string, message?: string): void {
  window.dispatchEvent(new CustomEvent('kestro-native-warning', { detail: { code, message: message ?? null } }));
}

interface Running {
  session: RecoverableSession;
  microphone: MediaStream;
  recorder: MediaRecorder;
  /** The sound level, which decays slowly like that of a meter. */
  level: number;
  /**
   * The sum of the finished pauses; `resume` adds each one.
   */
  pausedMs: number;
  /**
   * The time at which the current pause began, or 0 when not paused.
   */
  pausedAt: number;
  /**
   * On the clock of `performance.now()`, unlike the session's `startedAt`, which is a date.
   */
  startedAt: number;
  /**
   * The end of the chain of database writes, which `stop` awaits before it reads the slices.
   */
  writing: Promise<unknown>;
  end(): void;
}

let running: Running | null = null;

/**
 * Stands still during a pause. Started at 1000, with one finished pause of 2000 ms and paused
 * again at 8000, it gives (8000 - 1000 - 2000) / 1000 = 5 seconds, however long the second pause
 * lasts.
 */
const secondsOf = (of: Running) => ((of.pausedAt || performance.now()) - of.startedAt - of.pausedMs) / 1000;

const peakOf = (samples: Float32Array) => samples.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), 0);

async function start(): Promise<{ id: string }> {
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
  const context = new AudioContext();
  // It holds 0.7 s of sound: a timer that a busy machine delays would miss short sounds otherwise, and the recording would
  // count as silent.
  const analyser = new AnalyserNode(context, { fftSize: 32_768 });
  const samples = new Float32Array(analyser.fftSize);
  context.createMediaStreamSource(microphone).connect(analyser);
  const recorder = new MediaRecorder(microphone, { audioBitsPerSecond: 64_000 });
  const session: RecoverableSession = {
    id: `${Date.now()}${Math.floor(100 + Math.random() * 900)}`,
    state: 'recording',
    startedAt: Date.now(),
    ext: 'webm',
    mimeType: 'audio/webm',
    durationSec: 0,
    sizeBytes: 0,
    peakAbs: 0,
    segmentCount: 1,
    finalizeAttempts: 0,
  };
  const db = await database;
  // Stored before the first slice, so a page that is killed early still leaves a session to list.
  await db.put('sessions', session);
  // The callback uses `current`, which is declared further down. This works because no `await`
  // stands between them, so the first tick comes later.
  const listening = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    // Scales to 16-bit sound: a peak of 0.5 becomes 16384. The value reaches the database with the
    // next slice.
    session.peakAbs = Math.max(session.peakAbs!, Math.round(peakOf(samples) * 32_768));
    // The newest 43 ms.
    const now = peakOf(samples.subarray(-2048));
    // A louder sound shows at once, a quieter one lets the level fall by a tenth per tick: 0.5,
    // 0.45, 0.405. Below 0.001 it drops to the present peak.
    current.level = Math.max(now, current.level > 0.001 ? current.level * 0.9 : 0);
  }, 40);
  const listeners = new AbortController();
  const current: Running = {
    session, microphone, recorder, level: 0, pausedMs: 0, pausedAt: 0, startedAt: performance.now(), writing: Promise.resolve(),
    end() {
      clearInterval(listening);
      listeners.abort();
      microphone.getTracks().forEach((track) => track.stop());
      void context.close();
    },
  };
  recorder.addEventListener('dataavailable', ({ data }) => {
    session.durationSec = secondsOf(current);
    session.sizeBytes! += data.size;
    const write = () => Promise.all([db.add('slices', { id: session.id, sound: data }), db.put('sessions', session)]);
    // Each write waits for the one before it, so the slices get their keys in the right order.
    current.writing = current.writing.then(write);
  });
  recorder.start(500);
  running = current;
  const hear = (frame: Int16Array, rate: number) => {
    // Checked for each frame: nothing is passed on during a pause, or while the page has the
    // stream switched off.
    if (recorder.state === 'recording' && window.KestroNative?.nativePcmStream) passOn(frame, rate);
  };
  // If the live stream fails, the recording goes on without it.
  void capturePcm(microphone, hear, listeners.signal).catch(() => undefined);
  return { id: session.id };
}

function pause(): boolean {
  if (!running) return false;
  // A second pause must not move `pausedAt`, or the time since the first would count as recorded.
  if (running.pausedAt) return true;
  running.recorder.pause();
  running.pausedAt = performance.now();
  return true;
}

function resume(): boolean {
  if (!running) return false;
  if (!running.pausedAt) return true;
  running.recorder.resume();
  running.pausedMs += performance.now() - running.pausedAt;
  running.pausedAt = 0;
  return true;
}

async function stop(): Promise<NativeRecordingInfo | undefined> {
  const current = running;
  if (!current) return undefined;
  const { recorder, session } = current;
  // Taken before the recorder stops, so the wait for its last slice doesn't count.
  const duration = secondsOf(current);
  // A recorder that has lost its microphone has ended already.
  if (recorder.state !== 'inactive') await new Promise((resolve) => {
    // The recorder sends its last data before this event, so that write is already in the chain
    // when `stop` awaits it.
    recorder.addEventListener('stop', resolve);
    recorder.stop();
  });
  running = null;
  current.end();
  await current.writing;
  return finish({ ...session, durationSec: duration });
}

async function finish(session: RecoverableSession): Promise<NativeRecordingInfo> {
  // The page doesn't get these two fields, but they stay in the stored session.
  const { state: _, finalizeAttempts: __, ...info } = session;
  await (await database).put('sessions', { ...session, state: 'ready', qualityMetricsAvailable: true, isSilent: false });
  return { ...info, uri: URL.createObjectURL(await soundOf(session.id)), isSilent: false };
}

async function soundOf(id: string): Promise<Blob> {
  // Slices with the same id come in the order of their keys. The order matters, since only the
  // first slice holds the header of the file.
  const slices = await (await database).getAllFromIndex('slices', 'id', id);
  return new Blob(slices.map(({ sound }) => sound), { type: 'audio/webm' });
}

async function discard(id: string): Promise<void> {
  // One transaction for both stores, so a session never disappears without its slices or the
  // reverse.
  const change = (await database).transaction(['sessions', 'slices'], 'readwrite');
  await change.objectStore('sessions').delete(id);
  for (const key of await change.objectStore('slices').index('id').getAllKeys(id)) await change.objectStore('slices').delete(key);
  await change.done;
}

async function upload(id: string, url: string, headers: { [name: string]: string }, fields: { [name: string]: string }) {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  form.append('audio', await soundOf(id), `${id}.webm`);
  try {
    const response = await send(url, { method: 'POST', headers, body: form });
    const body = await response.text();
    // A reply can have a good status and still report a failure in its text. The recording is then
    // kept for another attempt.
    if (response.ok && !body.includes('"ok":false')) await discard(id);
    return { ok: response.ok, status: response.status, body };
  } catch (error) {
    // A failed connection is an answer with status 0, not an exception.
    return { ok: false, status: 0, body: String(error) };
  }
}

/** Applies the fault that is set for an operation. */
function faulty<Args extends unknown[], Result>(name: Operation, run: (...args: Args) => Promise<Result>) {
  return async (...args: Args): Promise<Result> => {
    while (window.localShell.faults[name] === 'hang') await new Promise((resolve) => setTimeout(resolve, 100));
    // Read again after the wait, since "hang" may have been replaced by another fault, which then
    // applies.
    const fault = window.localShell.faults[name];
    if (fault === 'reject') throw new Error(`${name} failed`);
    if (fault) return (fault === 'refuse' ? { ok: false } : null) as Result;
    return run(...args);
  };
}

/** The shell's operations for recording and upload. */
export const recorder: InjectedBridge = {
  nativePcmStream: true,
  startRecording: faulty('startRecording', start),
  stopRecording: faulty('stopRecording', stop),
  pauseRecording: faulty('pauseRecording', async () => ({ ok: pause() })),
  resumeRecording: faulty('resumeRecording', async () => ({ ok: resume() })),
  async cancelRecording() {
    // Calls `stop` directly, so a fault set for `stopRecording` has no effect here. Without a
    // recording, there is nothing to discard.
    const info = await stop();
    if (info?.id) await discard(info.id);
  },
  // `rms` is simply half the peak, not measured.
  getCurrentLevel: () => ({ peak: running?.level ?? 0, rms: (running?.level ?? 0) / 2 }),
  getRecordingStatus: () => ({
    recording: running !== null,
    paused: Boolean(running?.pausedAt),
    session: { durationSec: running ? secondsOf(running) : 0, sampleRate: 48_000, channels: 1 },
  }),
  uploadRecording: faulty('uploadRecording', upload),
  async listRecoverable() {
    const sessions = await (await database).getAll('sessions');
    return {
      items: sessions
        .filter(({ id }) => id !== running?.session.id)
        .map((session) => (session.state === 'recording' ? { ...session, state: 'interrupted' } : session)),
    };
  },
  recoverRecording: faulty('recoverRecording', async (id: string) => {
    const session = await (await database).get('sessions', id);
    if (!session) throw new Error('no such recording');
    // The duration is the one stored with the last slice.
    return finish({ ...session, captureRecovered: true });
  }),
  discardRecording: discard,
};

/** The status of the running recording, as text for the older interface. */
export const runningText = () =>
  JSON.stringify({ recording: running !== null, durSec: running ? Math.floor(secondsOf(running)) : 0 });
