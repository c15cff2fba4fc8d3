/*
 * Runs the follower against a simulated shell recorder that changes state by itself and answers
 * badly, and checks that the state shown never stays wrong for long. A seeded generator makes
 * every choice, so that a failing seed can be replayed. The loop acts at random, moves the fake
 * clock on, lets promises settle and then compares the follower with the recorder.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NativeRecordingStatus } from '../shell';
import { NativeCapture } from './in-shell/native-capture';
import { RecordingSession } from './session';

const { KestroNative } = window;
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  window.KestroNative = KestroNative;
});

type Doing = 'recording' | 'paused' | 'ended';

/** A recorder that changes its state unasked, and whose answers are late, out of order, incomplete or missing. */
function unreliableRecorder(random: () => number) {
  const chance = (share: number) => random() < share;
  const recorder = { doing: 'recording' as Doing, since: 0 };
  const turnTo = (doing: Doing) => {
    // An ended recorder stays ended. `since` moves only on a real change, because the tolerance
    // below counts from it.
    if (recorder.doing === doing || recorder.doing === 'ended') return;
    Object.assign(recorder, { doing, since: performance.now() });
  };
  const late = <Answer>(answer: () => Answer) => new Promise<Answer>((resolve) => {
    // This promise never settles, like a call that the shell has lost.
    if (chance(0.07)) return;
    const delay = chance(0.6) ? random() * 200 : random() * 9000;
    setTimeout(() => {
      // The answer is fixed here but may be delivered up to four seconds later, when the recorder
      // has already moved on.
      const found = answer();
      setTimeout(() => resolve(found), chance(0.7) ? 0 : random() * 4000);
    }, delay);
  });
  const obey = (from: Doing, to: Doing) => () => late(() => {
    const ok = recorder.doing === from && !chance(0.1);
    if (ok) turnTo(to);
    // The recorder may have obeyed although its reply says nothing.
    return chance(0.1) ? undefined : { ok };
  });
  window.KestroNative = {
    startRecording: async () => ({ id: 'one' }),
    // The level always rises, so after a warning of silence a later poll can find that sound is
    // back.
    getCurrentLevel: () => ({ peak: performance.now() / 1e9 }),
    pauseRecording: obey('recording', 'paused'),
    resumeRecording: obey('paused', 'recording'),
    getRecordingStatus: () => late((): NativeRecordingStatus | undefined => {
      const status = { recording: recorder.doing === 'recording', paused: recorder.doing === 'paused' };
      if (chance(0.05)) return undefined;
      return chance(0.1) ? { recording: status.recording } : status;
    }),
listRecoverable: () => late(() => {
  const state = recorder.doing === 'ended' ? 'interrupted' : recorder.doing;
  return { items: chance(0.3) ? [] : [{ id: 'one', state }] };
}),
  };
  return { recorder, turnTo };
}

const SEEDS = Array.from({ length: 30 }, (_, index) => index + 1);

test.each(SEEDS)('with an unreliable recorder, the shown state is the recorder’s own or "unknown" (%i)', async (seed) => {
  let state = seed * 7919;
  // The state stays between 1 and 2147483646, and the products are small enough to be exact. Seed
  // 1 starts at 7919, and its first value is 382258049 / 2147483647, about 0.178.
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
  const { recorder, turnTo } = unreliableRecorder(random);
  const session = new RecordingSession(await NativeCapture.open(), 'ref');
  const { recorder: follower } = session;
  follower.start({ changed: () => undefined, refused: () => undefined, measured: () => undefined });
  const faults: string[] = [];
  let known = 0;
  let agreedAt = 0;
  for (let step = 0; step < 1200; step++) {
    const dice = random();
    // Not awaited: the answer may never come, and the clock moves only in this loop.
    if (dice < 0.012) void follower.request(follower.isPaused ? 'recording' : 'paused');
    else if (dice < 0.018) turnTo(recorder.doing === 'paused' ? 'recording' : 'paused');
    else if (dice < 0.022) {
      // The system takes the microphone away and warns, or warns without reason.
      if (random() < 0.7) turnTo('paused');
      follower.warnOfSilence();
    } else if (dice < 0.0222) turnTo('ended');
    else if (dice < 0.026) void follower.check();
    vi.advanceTimersByTime(250);
    // Fake timers don't run promise callbacks, so a chain of awaits needs several turns to finish
    // before the states are compared.
    for (let turn = 0; turn < 30; turn++) await null;
    if (follower.state !== 'unknown') known++;
    // "unknown" counts as agreement. A wrong state is a fault only after 6.5 seconds, counted from
    // the last agreement or the recorder's last change, whichever is later.
    if ([recorder.doing, 'unknown'].includes(follower.state)) agreedAt = performance.now();
    else if (performance.now() - Math.max(agreedAt, recorder.since) > 6500) {
      faults.push(`${step}: ${follower.state}, not ${recorder.doing}`);
    }
  }
  follower.end();
  expect(faults).toEqual([]);
  // A follower that always said "unknown" would have no faults, so it must know the state in more
  // than half of the 1200 steps.
  expect(known).toBeGreaterThan(600);
});
