/*
 * Pins the kind that `classifyError` gives to sample messages, per scope, including those that
 * several rules match.
 */
import { expect, test } from 'vitest';
import { classifyError } from './error-kinds';

// All three 429 messages match the `rate-limited` pattern, but the first two meet the `throttled`
// rule before it.
test.each([
  ['HTTP 429 {"code":"QUOTA_RATE_LIMITED"}', 'throttled'],
  ['HTTP 429 exceeded 120 req/min', 'throttled'],
  ['HTTP 429 超过单条时长上限', 'rate-limited'],
  ['HTTP 403 Permission denied: RECORD_AUDIO', 'mic-blocked'],
  ['音频里没识别到说话内容。请靠近麦克风、说慢一点、声音大一点再试。', 'asr-empty'],
  ['HTTP 422 summary source transcript too short', 'summary-no-transcript'],
  ['HTTP 500 ASR worker failed', 'asr-failed'],
  ['HTTP 502 upload failed', 'network'],
  [new TypeError('Failed to fetch'), 'network'],
  [new Error(''), 'unknown'],
  [undefined, 'unknown'],
])('the error "%s" is of the kind %s', (raw, kind) => expect(classifyError(raw)).toBe(kind));

// Here `network` and `unknown` both turn into `translation-failed`, while `throttled` stays as it
// is.
test.each([
  ['Failed to fetch', 'translation-failed'],
  ['', 'translation-failed'],
  ['text required', 'translation-empty'],
  ['HTTP 429 too many requests', 'throttled'],
])('while translating, the error "%s" is of the kind %s', (raw, kind) => expect(classifyError(raw, 'translation')).toBe(kind));
