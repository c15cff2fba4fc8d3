import { expect, test, vi } from 'vitest';
import type { Recording } from '../core';
import { openMicrophone } from '../core/media';
import { player } from './player';

test('a recording that plays isn’t heard by a microphone', () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => undefined));
  const record = { id: 'a' } as Recording;
  player.play(record).catch(() => undefined);
  expect(player.isPlaying(record)).toBe(true);
  void openMicrophone(new AbortController().signal);
  expect(player.isPlaying(record)).toBe(false);
});
