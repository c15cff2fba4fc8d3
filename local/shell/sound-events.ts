/** Sends sound to the page as the shell's event. */
export function passOn(samples: Int16Array, sampleRate: number, source?: 'pen'): void {
  const bytes = new Uint8Array(samples.buffer);
  const pcmBase64 = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  window.dispatchEvent(new CustomEvent('kestro-native-pcm', { detail: { source, sampleRate, pcmBase64 } }));
}
