// Texts of the progress screen.

import type { IconName } from '../../core';

export const STEPS = ['录音已保存', '上传音频', '生成转写', '生成纪要与待办'] as const;

export type FailureReason = 'no_valid_audio' | 'service_failed';

/** Reduces the service's error message, which is never shown, to one of two reasons. */
export function failureOf(message = ''): FailureReason {
  return /no_valid_audio|没识别到说话|empty transcript|silent|no_audio_track|有效音轨/i.test(message) ? 'no_valid_audio' : 'service_failed';
}

export function stepLine(index: number, running: number, failed: boolean, note: string): { state: string; mark: IconName; text: string } {
  if (index < running) return { state: 'done', mark: 'check', text: '已完成' };
  if (index > running) return { state: 'waiting', mark: 'ring', text: '排队中' };
  return failed ? { state: 'failed', mark: 'alert', text: '这次还没生成' } : { state: 'running', mark: 'dot', text: note || '进行中…' };
}

/** A title from the first sentence of the live captions. */
export function titleFrom(captions: string): string {
  const text = captions.replace(/\s+/g, '');
  const sentence = [...(text.split(/[。！？!?]/)[0] || text)];
  if (sentence.length === 0) return '新录音';
  return sentence.length > 14 ? `${sentence.slice(0, 14).join('')}…` : sentence.join('');
}
