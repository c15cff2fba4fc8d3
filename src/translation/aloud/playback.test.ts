import { afterEach, expect, test, vi } from 'vitest';
import { unlockSound } from './playback';

afterEach(() => delete window.__odAC);

test.each(['suspended', 'interrupted'])('a touch starts an engine again that is %s', (state) => {
  const resume = vi.fn(async () => undefined);
  window.__odAC = { state, resume } as unknown as AudioContext;
  unlockSound();
  expect(resume).toHaveBeenCalled();
});
