import type { NativeRecordingInfo, RecoverableSession } from '../src/shell/types';

declare global {
  interface Window {
    unreliable: {
      sessions: { [id: string]: { state: NonNullable<RecoverableSession['state']>; seconds: number; keys: string[] } };
      /** Ends all the faults. */
      behave(): void;
      /** Something changes without anybody having asked. */
      surprise(): void;
    };
  }
}

/** Runs in the page: a shell whose answers come late, overtake each other, lack fields or never come. It loses no sound. */
export function installUnreliableRecorder(seed: number): void {
  let state = seed * 7919;
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  let faults = 1;
  const chance = (share: number) => random() < share * faults;
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  /** What it does happens; what it says of that may be lost. */
  const answer = async <Answer>(does: () => Answer | Promise<Answer>, longestMs = 6000): Promise<Answer> => {
    if (chance(0.03)) return new Promise(() => undefined);
    await wait(chance(0.4) ? random() * longestMs : 20);
    const found = await does();
    if (chance(0.05)) await new Promise(() => undefined);
    await wait(chance(0.3) ? random() * longestMs : 20);
    if (chance(0.05)) throw new Error('bridge error');
    return found;
  };
  const without = <Info extends object>(info: Info): Partial<Info> => Object.fromEntries(Object.entries(info).filter(() => !chance(0.1))) as Partial<Info>;

  const sessions: Window['unreliable']['sessions'] = {};
  let running: string | null = null;
  let saving = false;
  let since = 0;
  let count = 0;
  const current = () => (running ? sessions[running]! : null);
  const secondsOf = (of: ReturnType<typeof current>) => (of ? of.seconds + (of.state === 'recording' ? (performance.now() - since) / 1000 : 0) : 0);
  const turnTo = (next: 'recording' | 'paused' | 'interrupted') => {
    const session = current();
    if (!session) return;
    session.seconds = secondsOf(session);
    since = performance.now();
    session.state = next;
    if (next === 'interrupted') running = null;
  };
  const infoOf = (id: string): NativeRecordingInfo => ({ id, durationSec: sessions[id]!.seconds, sizeBytes: Math.round(sessions[id]!.seconds * 8000), peakAbs: 9000, isSilent: false, ext: 'm4a' });
  const finish = async (id: string) => {
    saving = true;
    sessions[id]!.state = 'finalizing';
    await wait(chance(0.3) ? random() * 150_000 : 300);
    saving = false;
    sessions[id]!.state = 'ready';
    return without(infoOf(id));
  };

  Object.assign(window.KestroNative!, {
    startRecording: () => answer(() => {
      if (running || saving) throw new Error('busy');
      running = `s${++count}`;
      since = performance.now();
      sessions[running] = { state: 'recording', seconds: 0, keys: [] };
      return { id: running };
    }),
    stopRecording: () => answer(async () => {
      const id = running;
      if (!id) return undefined;
      if (chance(0.1)) throw new Error('not now');
      turnTo('interrupted');
      return chance(0.1) ? undefined : finish(id);
    }),
    cancelRecording: () => answer(() => {
      const id = running;
      turnTo('interrupted');
      if (id) delete sessions[id];
    }),
    pauseRecording: () => answer(() => ({ ok: !chance(0.1) && current()?.state === 'recording' && (turnTo('paused'), true) })),
    resumeRecording: () => answer(() => ({ ok: !chance(0.1) && current()?.state === 'paused' && (turnTo('recording'), true) })),
    getRecordingStatus: () => answer(() => without({ recording: current()?.state === 'recording', paused: current()?.state === 'paused', session: { durationSec: secondsOf(current()) } })),
    listRecoverable: () => answer(() => (chance(0.1) ? {} : { items: Object.entries(sessions).filter(([, { keys }]) => keys.length === 0).map(([id, session]) => ({ ...infoOf(id), id, state: session.state })) })),
    recoverRecording: (id: string) => answer(async () => {
      if (id === running || saving || !sessions[id]) throw new Error('busy');
      return finish(id);
    }),
    uploadRecording: (id: string, _url: string, _headers: object, fields: { client_ref: string }) => answer(() => {
      const session = sessions[id];
      if (session?.state !== 'ready') return { ok: false, status: 0, body: '' };
      if (!session.keys.includes(fields.client_ref)) session.keys.push(fields.client_ref);
      return { ok: true, status: 200, body: JSON.stringify({ ok: true, data: { id: fields.client_ref, status: 'done', summary: '纪要' } }) };
    }),
  });
  window.AndroidNative!.getCurrentLevel = () => '{}';
  window.unreliable = {
    sessions,
    behave: () => (faults = 0),
    surprise() {
      const dice = random();
      if (dice < 0.4) turnTo(current()?.state === 'paused' ? 'recording' : 'paused');
      else if (dice < 0.5) turnTo('interrupted');
      else window.dispatchEvent(new CustomEvent('kestro-native-warning', { detail: { code: 'AUDIO_FOCUS_LOST', message: '来电' } }));
    },
  };
}
