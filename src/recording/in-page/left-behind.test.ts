/*
 * Checks how recordings in the page's database are taken over after their page has ended, down to
 * the upload queue and the message to the user. The tests share one real database, and a takeover
 * goes through all recordings in it, so each test must leave it empty.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { uploadQueue } from '../../pipeline';
import { takeLeftBehind } from './left-behind';
import { recoverFromPages } from './page-recovery';
import { open, remove } from './sound-on-disk';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('a recording that a full disk keeps in memory is taken over once', async () => {
  const db = await open();
  await db.put('recordings', { id: 'held', mimeType: 'audio/webm', clientRef: 'held', marks: [], draft: '', language: 'zh' });
  const waiting: (() => void)[] = [];
  // Keeps `done` uncalled, so the first takeover still holds the recording's lock. The second
  // finds it taken and counts 0.
  const takeAll = () => takeLeftBehind(0, async (_, done) => waiting.push(done) > 0);
  expect([await takeAll(), await takeAll()]).toEqual([1, 0]);
  waiting[0]!();
  await expect.poll(() => db.getKey('recordings', 'held')).toBeUndefined();
});

test('a damaged recording keeps its readable parts and its first slice; one without any stays on disk', async () => {
  const db = await open();
  const beginning = new TextEncoder().encode('head ').buffer;
  const recordings = [['damaged', ['one ', 'bad ', 'three']], ['headless', ['bad ', 'two']], ['unreadable', ['bad ']]] as const;
  for (const [id, slices] of recordings) {
    await db.put('recordings', { id, mimeType: 'audio/webm', clientRef: id, marks: [], draft: '', language: 'zh', beginning });
    for (const [number, text] of slices.entries()) {
      // `seconds` is the recording's length up to the end of the slice, not the slice's own.
      await db.put('slices', { id, number, sound: new Blob([text]), seconds: (number + 1) * 60 });
    }
  }
  // Kept before the spy replaces it, or the mock would call itself.
  const read = Blob.prototype.arrayBuffer;
  vi.spyOn(Blob.prototype, 'arrayBuffer').mockImplementation(async function (this: Blob) {
    const bytes = await read.call(this);
    if (new TextDecoder().decode(bytes) === 'bad ') throw new DOMException('file is damaged', 'NotReadableError');
    return bytes;
  });
  // Failed attempts are passed to this global, which would raise an error event on the window.
  vi.stubGlobal('reportError', () => undefined);
  const taken: unknown[] = [];
  const takeAll = () => takeLeftBehind(1, async ({ sound, seconds, lostSeconds }, done) => {
    taken.push([await sound.text(), seconds, lostSeconds]);
    done();
    return true;
  });
  expect([await takeAll(), await takeAll(), await takeAll()]).toEqual([0, 0, 2]);
  // "headless" lost its first slice, so the stored beginning stands in for it: 120 s long, 60 of
  // them lost. "damaged" can still read its own first slice and doesn't need the beginning.
  expect(taken.sort()).toEqual([['head two', 120, 60], ['one three', 180, 60]]);
  await expect.poll(() => db.getAllKeys('recordings')).toEqual(['unreadable']);
  await remove('unreadable');
});

test('closing the page right after the end of a recording doesn’t count as an interruption', async () => {
  const screen = document.body.appendChild(document.createElement('div'));
  screen.className = 'phone-screen';
  const db = await open();
  for (const [id, hasEnded] of [['closed after its end', true], ['killed', false]] as const) {
    await db.put('recordings', { id, hasEnded, mimeType: 'audio/webm', clientRef: id, marks: [], draft: '', language: 'zh' });
    await db.put('slices', { id, number: 0, sound: new Blob(['said '.repeat(300)]), seconds: 1 });
    await recoverFromPages();
    expect(await uploadQueue.holds(id)).toBe(true);
    // The recording that had ended goes first, as the toast of the other could still be on the
    // screen.
    expect(screen.textContent).toBe(hasEnded ? '' : '录音中断，已自动保存查看');
  }
  for (const { id } of (await uploadQueue.summary()).items) await uploadQueue.delete(id);
  screen.remove();
});
