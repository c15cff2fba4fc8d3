/*
 * Ends a talk whose last audio never gets through, lets ten minutes pass, and checks that its
 * audio and text are stored and its lock is given up.
 */
import { openDB } from 'idb';
import { afterEach, expect, test, vi } from 'vitest';
import { TalkScreen, type SpokenTalk } from './talk-screen';

afterEach(() => vi.useRealTimers());

/** A talk whose last words were said without a network, which doesn't come back. */
class UnheardTalk implements SpokenTalk {
  mayHaveWords = true;
  draft = () => ({ kind: 'listen' as const, segments: [{ src: '' }] });
  unheardSpeech = () => [{ at: 0, understood: { src: '', dst: '' }, languages: { from: 'en', to: 'zh' }, frames: [Int16Array.of(1)] }];
  /**
   * Never resolves, so only the limit of `LONGEST_END_MS` can end the wait in `lastWords`.
   */
  end = () => new Promise<void>(() => undefined);
}

test('last words that can’t be sent for ten minutes are stored for a later visit, even while their screen is shown', async () => {
  // The interval that copies the talk keeps real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const visit = { view: document.createElement('div'), signal: new AbortController().signal };
  const screen = new TalkScreen(visit, UnheardTalk, () => undefined);
  // Audio is still owed, so `lastWords` gives no draft and the texts of the end screen must not be
  // asked for.
  const ended = screen.end('', () => expect.unreachable());
  await vi.advanceTimersByTimeAsync(600_000);
  await ended;
  expect(await (await openDB('od_unheard_speech')).count('speech')).toBe(1);
  expect(localStorage.getItem('od_talk_unsaved')).toContain('listen');
  // A lock is released asynchronously, hence the polling below.
  const held = async () => (await navigator.locks.query()).held!.filter(({ name }) => name!.startsWith('od-talk-'));
  await expect.poll(held).toEqual([]);
});
