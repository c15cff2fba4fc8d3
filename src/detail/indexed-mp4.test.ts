/*
 * Decodes a recorded tone with and without the added index and compares the sound, so that a wrong
 * offset or size in the new head shows up as different samples. Files of other kinds must give
 * undefined.
 */
import { expect, test } from 'vitest';
import { recordTone } from '../core/media/recorded-tone.fixture';
import { indexedMp4 } from './indexed-mp4';

test('the index added to a recorder’s mp4 leads to the same samples', async () => {
  const file = await record('audio/mp4;codecs=opus');
  const indexed = await new Blob(indexedMp4(file)).arrayBuffer();
  // Searches only the added bytes, because the original file at the end still has its fragment
  // boxes.
  expect(new TextDecoder('latin1').decode(indexed.slice(0, indexed.byteLength - file.byteLength))).not.toMatch(/mvex|moof/);
  const [before, after] = await Promise.all([file, indexed].map(samplesOf));
  // Half a second at 48 kHz: two empty results would be equal too.
  expect(after!.length).toBeGreaterThan(24_000);
  expect(after).toEqual(before);
});

test('a file that isn’t a recorder’s mp4 gets no index', async () => {
  expect(indexedMp4(await record('audio/webm;codecs=opus'))).toBeUndefined();
  expect(indexedMp4(new TextEncoder().encode('<!doctype html>').buffer)).toBeUndefined();
  expect(indexedMp4(new ArrayBuffer(0))).toBeUndefined();
});

const record = async (mimeType: string) => (await recordTone(mimeType)).arrayBuffer();

async function samplesOf(file: ArrayBuffer): Promise<Float32Array> {
  // `decodeAudioData` detaches the buffer it is given, so it gets a copy.
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(file.slice(0));
  return sound.getChannelData(0);
}
