/*
 * Runs `takeLeftBehind` on two stored recordings under a clock that the test moves: one kept by a
 * live `StoredSound`, one a bare entry that nothing refreshes. Both are fresh at the first look,
 * so nothing is taken; after three hours only the bare one is.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { takeLeftBehind } from './left-behind';
import { BEAT_MS, open, remove, StoredSound } from './stored-sound';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('without locks, a killed recording is taken up within minutes; one that another page has paused for hours is left alone', async () => {
  // This stub has no `locks`, so ownership is judged by the age of `savedAt`.
  vi.stubGlobal('navigator', { storage: navigator.storage });
  // `setTimeout` stays real, as `expect.poll` needs it to wait for the disk.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  const notes = { mimeType: 'audio/webm', clientRef: 'ref', marks: [], draft: '', language: 'zh' };
  const paused = new StoredSound({ ...notes, id: 'paused' });
  const killed = { ...notes, id: 'killed', savedAt: Date.now() };
  const db = await open();
  await db.put('recordings', killed);
  const savedAt = async () => (await db.get('recordings', 'paused'))?.savedAt ?? 0;
  const taken: string[] = [];
  const look = () => takeLeftBehind(0, async ({ notes: { id } }, done) => {
    taken.push(id);
    done();
    return true;
  });
  await look();
  expect(taken).toEqual([]);
  for (let hours = 3 * 3_600_000; hours > 0; hours -= BEAT_MS) vi.advanceTimersByTime(BEAT_MS);
  await expect.poll(savedAt).toBeGreaterThan(Date.now() - BEAT_MS);
  await look();
  expect(taken).toEqual(['killed']);
  await paused.drop();
  await remove('killed');
});
