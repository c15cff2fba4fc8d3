import type { Page } from '@playwright/test';
import type { LocalService } from '../local/service';

/** The audio files of a user's recordings in the service. */
export const soundsOf = (service: LocalService, phone: string): Buffer[] =>
  service.shownRecords(phone).flatMap(({ id }) => service.store.loadAudio(id)?.bytes ?? []);

/** The loudest sample of each whole second. The browser's simulated microphone beeps once a second. */
export function loudestOf(page: Page, sound: Buffer): Promise<number[]> {
  return page.evaluate(async (base64) => {
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
    const decoded = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(bytes.buffer);
    const samples = decoded.getChannelData(0);
    return Array.from({ length: Math.floor(decoded.duration) }, (_, second) =>
      samples.subarray(second * 16_000, (second + 1) * 16_000).reduce((most, sample) => Math.max(most, Math.abs(sample)), 0));
  }, sound.toString('base64'));
}

/** The seconds of sound that can be played, which the length in the file's header may differ from. */
export function lengthOf(page: Page, sound: Buffer): Promise<number> {
  return page.evaluate(async (base64) => {
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
    return (await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(bytes.buffer)).duration;
  }, sound.toString('base64'));
}

/** The returned function counts the sounds that are playing. Call it before the page is opened. */
export async function countSounds(page: Page): Promise<() => Promise<number>> {
  await page.addInitScript(() => {
    const playing = new Set<EventTarget>();
    const follow = (sound: EventTarget) => {
      playing.add(sound);
      for (const end of ['ended', 'pause']) sound.addEventListener(end, () => playing.delete(sound));
    };
    const { start } = AudioBufferSourceNode.prototype;
    AudioBufferSourceNode.prototype.start = function (...args) {
      follow(this);
      start.apply(this, args);
    };
    const { play } = HTMLMediaElement.prototype;
    HTMLMediaElement.prototype.play = function () {
      follow(this);
      return play.call(this);
    };
    Object.assign(window, { sounds: () => playing.size });
  });
  return () => page.evaluate(() => (window as unknown as { sounds(): number }).sounds());
}
