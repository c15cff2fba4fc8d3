/*
 * Checks the session's clock, its marks and the correction by the recorder's reports, all under
 * fake timers. Advancing them also moves `performance.now()`, from which the session reckons its
 * seconds, so minutes pass without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PageCapture } from './in-page/page-capture';
import { RecordingSession } from './session';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const start = () => new RecordingSession({ microphone: null } as unknown as PageCapture, 'ref');

test('the clock leaves out every pause, even one at the end of the recording', () => {
  const session = start();
  vi.advanceTimersByTime(40_000);
  session.stopClock();
  vi.advanceTimersByTime(120_000);
  expect(session.seconds()).toBe(40);
  session.resumeClock();
  // The phone's clock is changed.
  vi.setSystemTime(0);
  vi.advanceTimersByTime(5000);
  expect(session.seconds()).toBe(45);
  session.stopClock();
  vi.advanceTimersByTime(60_000);
  // A second stop keeps the first one's time. Otherwise the clock would read 105 instead of 45.
  session.stopClock();
  expect(session.seconds()).toBe(45);
  session.correctClock(47);
  expect(session.seconds()).toBe(47);
});

test('marks are whole seconds, at least two apart', () => {
  const session = start();
  const markAt = (seconds: number) => {
    vi.advanceTimersByTime((seconds - session.seconds()) * 1000);
    return session.mark();
  };
  expect([10.4, 11.4, 11.6, 61.6].map(markAt)).toEqual([10, null, 12, 62]);
  // The recorder's length is shorter than the clock.
  session.correctClock(39);
  // The first report, 39, lies between the last look at 0 and the clock's 61.6, so it is only
  // noted. This one is new but far below the last look at 61.6, so the clock is set to 40. A mark
  // there is allowed, being 22 seconds from the last one.
  session.correctClock(40);
  expect(session.mark()).toBe(40);
  expect(session.marks).toEqual([10, 12, 62, 40]);
});

test.each([1, 10, 60])('reports in steps of %i s correct the clock by the recorder’s pause alone', (step) => {
  const session = start();
  const pausedAt = 95;
  const faults: string[] = [];
  let shown = 0;
  for (let second = 0; second < 400; second++) {
    vi.advanceTimersByTime(1000);
    // The recorder pauses while the page is suspended.
    const recorded = second < pausedAt ? second + 1 : Math.max(pausedAt, second - 30);
    // The first report after the sleep comes at second 135: the recorder has 105 seconds, the
    // clock reads 136.
    const isAsleep = second >= pausedAt && second < pausedAt + 40;
    if (!isAsleep) session.correctClock(Math.floor(recorded / step) * step);
    const now = session.seconds();
    // Two steps of grace, because the first new number may have been reached at any time since the
    // last question before the sleep. Only the next one shows that the clock is ahead.
    const isSettled = second < pausedAt || second > pausedAt + 40 + 2 * step;
    if (isSettled && (now < shown || Math.abs(now - recorded) > 2.5)) faults.push(`${second}: ${now}, not ${recorded}`);
    shown = now;
  }
  expect(faults).toEqual([]);
});
