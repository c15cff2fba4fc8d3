/*
 * Sends known samples through window events in ever longer pieces and expects the same samples
 * back in order.
 */
import { expect, test } from 'vitest';
import { listenToShell } from './native-pcm';

test('sound in pieces of any length is joined without loss', () => {
  const sent = Int16Array.from({ length: 50 }, (_, index) => index * 641 - 16_000);
  const bytes = String.fromCharCode(...new Uint8Array(sent.buffer));
  const heard: number[] = [];
  const scope = new AbortController();
  listenToShell('phone', (frame) => heard.push(...frame), scope.signal);
  for (let at = 0, length = 1; at < bytes.length; at += length++) {
    window.dispatchEvent(new CustomEvent('kestro-native-pcm', { detail: { pcmBase64: btoa(bytes.slice(at, at + length)) } }));
    // This isn't base64, so decoding throws. The half sample kept from the piece before has to
    // survive it.
    window.dispatchEvent(new CustomEvent('kestro-native-pcm', { detail: { pcmBase64: '%' } }));
  }
  scope.abort();
  expect(heard).toEqual([...sent]);
});
