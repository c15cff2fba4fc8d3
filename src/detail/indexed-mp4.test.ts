import { expect, test } from 'vitest';
import { indexedMp4 } from './indexed-mp4';

test('a recorder’s mp4 gets an index that leads to the same sound', async () => {
  const file = await record('audio/mp4;codecs=opus');
  const indexed = await new Blob(indexedMp4(file)).arrayBuffer();
  expect(new TextDecoder('latin1').decode(indexed.slice(0, indexed.byteLength - file.byteLength))).not.toMatch(/mvex|moof/);
  const [before, after] = await Promise.all([file, indexed].map(samplesOf));
  expect(after!.length).toBeGreaterThan(24_000);
  expect(after).toEqual(before);
});

test('any other file is left as it is', async () => {
  expect(indexedMp4(await record('audio/webm;codecs=opus'))).toBeUndefined();
  expect(indexedMp4(new TextEncoder().encode('<!doctype html>').buffer)).toBeUndefined();
  expect(indexedMp4(new ArrayBuffer(0))).toBeUndefined();
});

async function record(mimeType: string): Promise<ArrayBuffer> {
  const context = new AudioContext();
  const tone = context.createOscillator();
  const target = context.createMediaStreamDestination();
  tone.connect(target);
  tone.start();
  tone.frequency.linearRampToValueAtTime(2000, 2);
  const recorder = new MediaRecorder(target.stream, { mimeType });
  const slices: Blob[] = [];
  recorder.ondataavailable = ({ data }) => slices.push(data);
  recorder.start(200);
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await new Promise((resolve) => {
    recorder.onstop = resolve;
    recorder.stop();
  });
  await context.close();
  return new Blob(slices).arrayBuffer();
}

async function samplesOf(file: ArrayBuffer): Promise<Float32Array> {
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(file.slice(0));
  return sound.getChannelData(0);
}
