/** What the shell hears goes to the page piece by piece. */
export function passOn(samples: Int16Array, sampleRate: number, source?: 'pen'): void {
  const bytes = new Uint8Array(samples.buffer);
  const pcmBase64 = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  window.dispatchEvent(new CustomEvent('kestro-native-pcm', { detail: { source, sampleRate, pcmBase64 } }));
}
