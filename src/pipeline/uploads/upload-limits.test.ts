/*
 * Checks the limits of uploads at their exact edges, and when a batch of imports counts as
 * settled.
 */
import { expect, test } from 'vitest';
import { importBatchSettled } from './published-limits';
import { checkUploadable, reasonAgainstUpload } from './upload-limits';

// Exactly at both limits passes. 18,001 s rounds to 300 minutes, so the text names 300 twice. When
// both limits are exceeded, the length is reported, being checked first.
test.each([
  [18_000, 524_288_000, undefined],
  [18_001, 0, '这段录音 300 分钟，超过单条上限 300 分钟'],
  [0, 524_288_001, '这段录音 500MB，超过单条上限 500MB'],
  [21_600, 629_145_600, '这段录音 360 分钟，超过单条上限 300 分钟'],
])('upload limits for %i s and %i bytes: %s', (seconds, bytes, text) => {
  expect(checkUploadable(seconds, bytes)?.text).toBe(text);
});

// A size of 0 counts as unknown, so the second row gets past the size check to the length.
test.each([
  [{ sizeBytes: 3999 }, 'too_small'],
  [{ sizeBytes: 0, durationSec: 0.5 }, 'too_short'],
  [{}, null],
  // A recovered session reports silence without a measurement.
  [{ isSilent: true, peakAbs: 0 }, null],
  [{ qualityMetricsAvailable: true, peakAbs: 499 }, 'silent'],
  [{ qualityMetricsAvailable: true, peakAbs: 500 }, null],
] as const)('a finished native recording %o: %s', (session, reason) => {
  expect(reasonAgainstUpload(session)).toBe(reason);
});

test.each([
  [['done', 'upload_failed'], true],
  [['done', 'waiting_network'], false],
  [[], false],
])('an import of %o has settled: %s', (states, settled) => {
  expect(importBatchSettled(states)).toBe(settled);
});
