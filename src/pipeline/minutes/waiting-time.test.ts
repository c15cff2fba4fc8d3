/*
 * Checks row texts, percentages and totals against worked numbers, with the clock passed in as an
 * argument.
 */
import { expect, test } from 'vitest';
import { entryRow, remainingText, subtitle, totalSeconds } from './waiting-time';
import type { PendingEntry } from '../types';

const entry = (fields: Partial<PendingEntry> = {}): PendingEntry => ({
  recId: 'r', nativeId: '', kind: 'rec', title: '', durationSec: 600, etaSec: 0, state: 'transcribing', startedAt: 0, lastPollAt: 0,
  tries: 0, localAudio: null, draftSeen: false, draftDecisions: 0, draftTodos: 0, summaryRetried: false, ...fields,
});

// 600 s of sound give a total of 0.2 × 600 + 15 = 135 s. After 7 s, 128 s are left, counted as
// 120, and 7 / 135 × 80 rounds to 4 percent. In the last case the clock is behind the start: 430 s
// would be shown, but the remembered 40 is smaller.
test.each([
  [7, {}, '转写中 · 预计还需 2 分钟', 4],
  [130, {}, '转写中 · 快好了', 77],
  [500, {}, '转写中 · 快好了', 80],
  [7, { state: 'summarizing' }, '整理纪要中 · 预计还需 2 分钟', 85],
  [7, { state: 'tr_failed' }, '这次没能转写成功 · 原音已保存', 4],
  [20, { etaSec: 200 }, '转写中 · 预计还需 3 分钟', 8],
  [-300, { _lastRemain: 40 }, '转写中 · 预计还需 40 秒', 2],
] as const)('after %i s the row of %o says %s', (seconds, fields, sub, pct) => {
  expect(entryRow(entry(fields), seconds * 1000)).toMatchObject({ sub, pct });
});

// The subtitle rounds minutes up, so 130 s become 3 minutes there.
test.each([
  [0, '快好了…', '转写中 · 快好了'],
  [50, '约 50 秒', '转写中 · 预计还需 50 秒'],
  [120, '约 2 分钟', '转写中 · 预计还需 2 分钟'],
  [130, '约 2 分 10 秒', '转写中 · 预计还需 3 分钟'],
])('%i s remaining', (seconds, text, sub) => {
  expect(remainingText(seconds)).toBe(text);
  expect(subtitle('transcribing', seconds)).toBe(sub);
});

test('only a usable estimate of the service replaces ours', () => {
  expect([totalSeconds(600, 200), totalSeconds(600, 0), totalSeconds(600, NaN), totalSeconds(0)]).toEqual([200, 135, 135, 15]);
});
