/*
 * Runs the shared `player` on a real audio element, mostly with short sounds built in memory and
 * registered as local audio. Since all tests share that one player, each uses its own recording
 * id: `select` then resets the position, length and address that the test before left behind.
 * State set within a call is checked at once, while state that follows from media events is
 * polled.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { emit, type Recording } from '../core';
import { openMicrophone } from '../core/media';
import { firefoxRecording } from '../core/media/firefox-recording.fixture';
import { KestroAuth } from '../net';
import { userLeaves } from '../net/user-change';
import { player } from './player';

// Puts the real browser methods back, so that the next test wraps or captures the real `play` and
// not an earlier spy.
afterEach(() => void vi.restoreAllMocks());

/**
 * The request for the microphone never settles, so the checks after it prove that playback pauses
 * at once, before any answer.
 */
const openingMicrophone = () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => undefined));
  void openMicrophone(new AbortController().signal);
};

test('opening the microphone pauses a playing recording', () => {
  const record = { id: 'a' } as Recording;
  // `play` marks the recording as wanted before its first await, so the next check depends on no
  // loaded sound.
  player.play(record).catch(() => undefined);
  expect(player.isPlaying(record)).toBe(true);
  openingMicrophone();
  expect(player.isPlaying(record)).toBe(false);
});

test('the microphone also pauses playback resumed by a headset; a deletion and a sign-out end it for good', async () => {
  vi.spyOn(KestroAuth, 'freshAccess').mockResolvedValue('');
  const started = vi.spyOn(HTMLMediaElement.prototype, 'play');
  const record = { id: 'b' } as Recording;
  player.useLocalAudio(record.id, URL.createObjectURL(silence(10)));
  await player.play(record);
  // The element is private to the player; the spy reveals it as the `this` of the recorded call.
  const [element] = started.mock.contexts as HTMLMediaElement[];
  // Acts on the element directly, as the system or a headset would. The player learns of it only
  // from the element's event, hence the polling.
  element!.pause();
  await expect.poll(() => player.isPlaying(record)).toBe(false);
  await element!.play();
  await expect.poll(() => player.isPlaying(record)).toBe(true);
  openingMicrophone();
  expect(element!.paused).toBe(true);

  emit('record-hidden', { id: record.id });
  expect(element!.hasAttribute('src')).toBe(false);

  // `forget` keeps the entry in `localAudio`, so the same recording can be started again.
  await player.play(record);
  userLeaves();
  expect(element!.paused).toBe(true);
  expect(element!.hasAttribute('src')).toBe(false);
});

test('when a recording gets another sound, the one before ends; the same one goes on', async () => {
  vi.spyOn(KestroAuth, 'freshAccess').mockResolvedValue('');
  const record = { id: 'f' } as Recording;
  const [first, second] = [silence(10), silence(10)].map((sound) => URL.createObjectURL(sound));
  player.useLocalAudio(record.id, first!);
  await player.play(record);
  // Dropping removes only the map entry. The loaded address is remembered, so registering the same
  // URL again resets nothing, while a different one halts playback.
  player.dropLocalAudio(record.id);
  player.useLocalAudio(record.id, first!);
  expect(player.isPlaying(record)).toBe(true);
  player.useLocalAudio(record.id, second!);
  expect(player.isPlaying(record)).toBe(false);
});

test('audio that ends before the recording’s stated duration counts with its real one', async () => {
  vi.spyOn(KestroAuth, 'freshAccess').mockResolvedValue('');
  const record = { id: 'c', duration_sec: 100 } as Recording;
  player.useLocalAudio(record.id, URL.createObjectURL(silence(0.25)));
  await player.play(record);
  // Until the end, 0.25 isn't above 90% of the stated 100, so the length reads 100. The `ended`
  // event then sets the real one, to which the later seek to 50 is clamped.
  await expect.poll(() => player.lengthOf(record)).toBeCloseTo(0.25);
  expect(player.positionIn(record)).toBeCloseTo(0.25);
  player.seek(record, 50);
  expect(player.positionIn(record)).toBeCloseTo(0.25);
});

test('playback goes on after an error in Firefox, where `play()` then never settles', async () => {
  vi.spyOn(KestroAuth, 'freshAccess').mockResolvedValue('');
  const { play } = HTMLMediaElement.prototype;
  const started = vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(function (this: HTMLMediaElement) {
    // `play` was taken before the spy was installed, so this reaches the browser's method and not
    // the stub itself. Playback can go on only if a new source has cleared the error first.
    return this.error ? new Promise(() => undefined) : play.call(this);
  });
  const record = { id: 'e' } as Recording;
  player.useLocalAudio(record.id, URL.createObjectURL(silence(10)));
  await player.play(record);
  const [element] = started.mock.contexts as HTMLMediaElement[];
  element!.src = 'data:,unreadable';
  await new Promise((resolve) => element!.addEventListener('error', resolve, { once: true }));
  await expect.poll(() => element!.currentTime).toBeGreaterThan(0);
});

test('a recording without an index, as Firefox makes them, is played', async () => {
  vi.spyOn(KestroAuth, 'freshAccess').mockResolvedValue('');
  const record = { id: 'd', duration_sec: 2 } as Recording;
  player.useLocalAudio(record.id, URL.createObjectURL(firefoxRecording(2)));
  // In a busy page, the sound begins before the page hears of its metadata.
  const busy = setInterval(() => {
    for (const end = performance.now() + 60; performance.now() < end;);
  });
  await player.play(record).finally(() => clearInterval(busy));
  // The position must come within 0.05 of 2 seconds, so a sound cut off early fails here.
  await expect.poll(() => player.positionIn(record)).toBeCloseTo(2, 1);
});

/** A silent WAV file. */
function silence(seconds: number): Blob {
  const rate = 8000;
  // One byte per sample: 0.25 seconds make 2000 bytes. The samples rest at 128, not at 0.
  const length = seconds * rate;
  const head = [0x46464952, 36 + length, 0x45564157, 0x20746d66, 16, 0x00010001, rate, rate, 0x00080001, 0x61746164, length];
  return new Blob([new Uint32Array(head), new Uint8Array(length).fill(128)], { type: 'audio/wav' });
}
