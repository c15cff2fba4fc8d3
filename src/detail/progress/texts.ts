// Texts of the progress screen.

export type FailureReason = 'no_valid_audio' | 'service_failed';

/** Reduces the service's error message, which is never shown, to one of two reasons. */
export function failureOf(message = ''): FailureReason {
  return /no_valid_audio|没识别到说话|empty transcript|silent|no_audio_track|有效音轨/i.test(message) ? 'no_valid_audio' : 'service_failed';
}

/** A title from the first sentence of the live captions. */
export function titleFrom(captions: string): string {
  const text = captions.replace(/\s+/g, '');
  const sentence = [...(text.split(/[。！？!?]/)[0] || text)];
  if (sentence.length === 0) return '新录音';
  return sentence.length > 14 ? `${sentence.slice(0, 14).join('')}…` : sentence.join('');
}
