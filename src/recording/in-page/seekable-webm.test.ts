/*
 * Checks seekable() on a damaged recording, whose index must match the clusters' places and times
 * in the resulting file, and on files it can't index, which must come back as the same object.
 */
import { expect, test } from 'vitest';
import { firefoxRecording } from '../../core/media/firefox-recording.fixture';
import { recordTone } from '../../core/media/recorded-tone.fixture';
import { seekable } from './seekable-webm';

const CLUSTER = '1f43b67501ffffffffffffffe784';
/** Where the segment's content begins, from which the index counts. */
const SEGMENT = 55;

test('the index of a recording leads to the sound of each time, also behind a missing part', async () => {
  const recording = firefoxRecording(300);
  const damaged = new Blob([recording.slice(0, 100_000), recording.slice(150_001)], { type: recording.type });
  const file = [...new Uint8Array(await (await seekable(damaged)).arrayBuffer())].map((byte) => byte.toString(16).padStart(2, '0')).join('');
  const entries = [...file.matchAll(/bb92b384(.{8})b78af78102f18500(.{8})/g)].map(([, time, place]) => ({ time, place: parseInt(place!, 16) }));
  expect(entries.length).toBeGreaterThan(5);
  // A byte is two hex digits, hence the doubling. The 28 digits of CLUSTER and the 8 of a
  // four-byte time make the 36.
  for (const { time, place } of entries) expect(file.slice(2 * (SEGMENT + place)).slice(0, 36)).toBe(CLUSTER + time);
  expect(parseInt(entries.at(-1)!.time!, 16)).toBeGreaterThan(250_000);
});

test('a file of another kind stays as it is', async () => {
  // Cuts off the segment's beginning, which seekable() looks for.
  const withoutSegment = firefoxRecording(2).slice(SEGMENT);
  for (const file of [await recordTone(), withoutSegment, new Blob(['<!doctype html>']), new Blob()]) expect(await seekable(file)).toBe(file);
});
