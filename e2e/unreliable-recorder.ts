/*
 * Simulates recordings as plain bookkeeping: a session holds a state, a length and timestamps, and
 * no sound. The bridge methods read and change these sessions through a few shared helpers, and
 * `answer` wraps each method to add delays, losses and errors around the real work. All sessions
 * live in one object that is written to localStorage after each change, so a reloaded page finds
 * them again. Faults are drawn from a seeded generator, and a test can switch them off or cause
 * unasked events through `window.unreliable`.
 */
import type { InjectedBridge, NativeRecordingInfo, RecoverableSession } from '../src/shell/types';

interface Session {
  /**
   * A recording that was stopped normally is 'interrupted' too; `readyAt` tells how far its file
   * is.
   */
  state: 'recording' | 'paused' | 'interrupted';
  /** The length at the last change of the state. */
  seconds: number;
  changedAt: number;
  /** When its file is or will be finished; absent before that was requested. */
  readyAt?: number;
  /** The user who was signed in when the recording was requested. */
  owner: string;
  /**
   * Either flag takes the session off the list of recoverable ones.
   */
  isSent?: boolean;
  isDropped?: boolean;
}

declare global {
  interface Window {
    unreliable: {
      sessions(): { [id: string]: Session };
      /** Ends all the faults. */
      behave(): void;
      /** Pauses, resumes or ends the recording unasked, goes on under another id, or sends a warning. */
      surprise(): void;
    };
  }
}

/**
 * Runs in the page, right after the local shell: replaces its recorder by one whose answers come late, in the wrong order,
 * without some fields, or never. It loses no sound, and continues when the page is killed.
 */
export function installUnreliableRecorder(seed: number): void {
  const STORAGE_KEY = 'unreliable-shell';
  const stored = {
    sessions: {} as { [id: string]: Session },
    running: '',
    starts: 0,
    faults: 1,
    ...(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}') as object),
  };
  const save = () => localStorage.setItem(STORAGE_KEY, JSON.stringify(stored));
  // Each page load counts as a start and so gets its own sequence: seed 1 begins with 7919, and
  // after one reload with 32 * 7919 = 253408.
  let state = (seed + 31 * stored.starts++) * 7919;
  save();
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  // With `faults` at 0 this is false for every share, as `random()` is never below 0.
  const chance = (share: number) => random() < share * stored.faults;
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const shell = window.KestroNative!;
  const send = window.fetch.bind(window);

  /** Carries out a command. Its answer may be lost, or replaced by an error. */
  const answer = async <Answer>(does: () => Answer | Promise<Answer>, longestMs = 6000): Promise<Answer> => {
    // The command isn't even carried out here, whereas the two later faults come after its effect.
    // A caller therefore can't conclude from silence or a 'bridge error' that nothing has
    // happened.
    if (chance(0.03)) return new Promise(() => undefined);
    await wait(chance(0.4) ? random() * longestMs : 20);
    const found = await does();
    if (chance(0.05)) await new Promise(() => undefined);
    await wait(chance(0.3) ? random() * longestMs : 20);
    if (chance(0.05)) throw new Error('bridge error');
    return found;
  };
  // Drops each top-level field on its own, with a chance of one in ten; nested objects stay whole
  // or go entirely.
  const without = <Info extends object>(info: Info): Partial<Info> =>
    Object.fromEntries(Object.entries(info).filter(() => !chance(0.1))) as Partial<Info>;

  const current = (): Session | undefined => stored.sessions[stored.running];
  // Only a running recording grows: 12 seconds at a change 3 seconds ago make 15, but stay 12 when
  // paused. The maximum keeps a clock that was set back from shortening it.
  const secondsOf = (of?: Session) =>
    of ? of.seconds + (of.state === 'recording' ? Math.max(0, Date.now() - of.changedAt) / 1000 : 0) : 0;
  // The length is computed before the state is replaced, or the time since the last change would
  // be lost. Interrupting also clears `running`, so callers that still need the id or owner read
  // it first.
  const turnTo = (next: Session['state']) => {
    const session = current();
    if (!session) return;
    Object.assign(session, { seconds: secondsOf(session), changedAt: Date.now(), state: next });
    if (next === 'interrupted') stored.running = '';
    save();
  };
  // Once a file was requested, the clock alone decides, so finalizing goes on across a reload.
  const stateOf = ({ state: now, readyAt }: Session): RecoverableSession['state'] =>
    readyAt === undefined ? now : readyAt > Date.now() ? 'finalizing' : 'ready';
  const isSaving = () => Object.values(stored.sessions).some((session) => stateOf(session) === 'finalizing');
  const infoOf = (id: string): NativeRecordingInfo => {
    const seconds = secondsOf(stored.sessions[id]);
    return { id, durationSec: seconds, sizeBytes: Math.round(seconds * 8000), peakAbs: 9000, isSilent: false, ext: 'm4a' };
  };
  // Marks the session instead of deleting it, because `begin` numbers new ones by their count and
  // would otherwise give an id twice.
  const drop = (id: string) => {
    if (stored.sessions[id]) stored.sessions[id].isDropped = true;
    save();
  };
  const finish = async (id: string) => {
    const session = stored.sessions[id]!;
    // A repeated request keeps the first deadline. Usually the file takes 300 ms, sometimes up to
    // 150 seconds.
    session.readyAt ??= Date.now() + (chance(0.3) ? random() * 150_000 : 300);
    save();
    while (stateOf(session) === 'finalizing') await wait(session.readyAt - Date.now());
    return without(infoOf(id));
  };

  const begin = (owner: string) => {
    stored.running = `shell-${Object.keys(stored.sessions).length}`;
    stored.sessions[stored.running] = { state: 'recording', seconds: 0, changedAt: Date.now(), owner };
    save();
  };

  const recorder: InjectedBridge = {
    startRecording() {
      // Read before the delay in `answer`, so that the recording belongs to whoever was signed in
      // at the request, even if the user changes meanwhile.
      const { id: owner } = JSON.parse(localStorage.getItem('kestro_user') ?? '{}') as { id: string };
      return answer(() => {
        if (stored.running || isSaving()) throw new Error('busy');
        begin(owner);
        return { id: stored.running };
      });
    },
    stopRecording: () => answer(async () => {
      const id = stored.running;
      if (!id) return undefined;
      // This error leaves the recording running. The missing result two lines below comes after it
      // has ended, with no file requested: it is then listed as 'interrupted' until
      // `recoverRecording` finishes it.
      if (chance(0.1)) throw new Error('not now');
      turnTo('interrupted');
      return chance(0.1) ? undefined : finish(id);
    }),
    cancelRecording: () => answer(() => {
      const id = stored.running;
      turnTo('interrupted');
      drop(id);
    }),
    // `ok` is false if the state doesn't fit or the command is refused by chance; in both cases
    // nothing changes.
    pauseRecording: () => answer(() => ({ ok: !chance(0.1) && current()?.state === 'recording' && (turnTo('paused'), true) })),
    resumeRecording: () => answer(() => ({ ok: !chance(0.1) && current()?.state === 'paused' && (turnTo('recording'), true) })),
    getRecordingStatus: () => answer(() => {
      const { state: now } = current() ?? {};
      return without({ recording: now === 'recording', paused: now === 'paused', session: { durationSec: secondsOf(current()) } });
    }),
    // The running recording is listed as well, with its current state. An answer without `items`
    // doesn't mean that there are none.
    listRecoverable: () => answer(() => {
      const unsent = Object.entries(stored.sessions).filter(([, { isSent, isDropped }]) => !isSent && !isDropped);
      return chance(0.1) ? {} : { items: unsent.map(([id, session]) => ({ ...infoOf(id), id, state: stateOf(session) })) };
    }),
    recoverRecording: (id) => answer(async () => {
      if (id === stored.running || isSaving() || !stored.sessions[id] || stored.sessions[id].isDropped) throw new Error('busy');
      return finish(id);
    }),
    uploadRecording: (id, url, headers, fields) => answer(async () => {
      const session = stored.sessions[id];
      if (!session || session.isDropped || stateOf(session) !== 'ready') return { ok: false, status: 0, body: '' };
      // From here on, the upload goes on even if the recording is deleted.
      await wait(chance(0.5) ? random() * 6000 : 0);
      const form = new FormData();
      for (const [name, value] of Object.entries(fields)) form.append(name, value);
      // The audio consists of the id alone, which shows the receiver which recording it got.
      form.append('audio', new Blob([id], { type: 'audio/mp4' }), `${id}.m4a`);
      try {
        const response = await send(url, { method: 'POST', headers, body: form });
        const body = await response.text();
        // A reply can have a success status and still refuse the recording in its body. The
        // session then stays on the list, although the returned `ok` is true.
        session.isSent = response.ok && !body.includes('"ok":false');
        save();
        return { ok: response.ok, status: response.status, body };
      } catch (error) {
        return { ok: false, status: 0, body: String(error) };
      }
    }),
    discardRecording: (id) => answer(() => drop(id)),
  };
  // Imports and the card work as usual, but their answers are just as unreliable.
  const unreliable: (keyof InjectedBridge)[] = [
    'listImportTasks',
    'startImportTasks',
    'retryImportTask',
    'penList',
    'penSync',
    'penLedger',
    'penStatus',
  ];
  for (const name of unreliable) {
    // Taken before the method is replaced; looked up at the call, it would be the wrapper itself.
    const does = shell[name] as (...args: unknown[]) => unknown;
    Object.assign(shell, { [name]: (...args: unknown[]) => answer(() => does(...args), 3000) });
  }
  Object.assign(shell, recorder);
  window.AndroidNative!.getCurrentLevel = () => '{}';
  // Without this, the phone's own number would sign in again right after each sign-out.
  delete window.Capacitor!.Plugins!.OneKey;
  window.unreliable = {
    sessions: () => stored.sessions,
    behave() {
      stored.faults = 0;
      save();
    },
    // Without a current recording, a pause, resume or end does nothing, and the change of id
    // becomes a warning.
    surprise() {
      const dice = random();
      if (dice < 0.4) turnTo(current()?.state === 'paused' ? 'recording' : 'paused');
      else if (dice < 0.5) turnTo('interrupted');
      else if (dice < 0.65 && current()) {
        const { owner } = current()!;
        turnTo('interrupted');
        begin(owner);
      }
      else window.dispatchEvent(new CustomEvent('kestro-native-warning', { detail: { code: 'AUDIO_FOCUS_LOST', message: '来电' } }));
    },
  };
}
