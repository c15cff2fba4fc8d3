import { expect, test } from 'vitest';
import { acceptLegal, needsNotice } from './versions';

test.each([
  ['nothing', undefined, true],
  ['no readable record', '{broken', true],
  ['the current versions', '{"privacy":"1.7","terms":"1.4"}', false],
  ['a corrected version', '{"privacy":"1.7.3","terms":"1.4"}', false],
  ['an older policy', '{"privacy":"1.6","terms":"1.4"}', true],
  ['a newer policy and older terms', '{"privacy":"2.0","terms":"1.0"}', true],
  ['no terms', '{"privacy":"1.7"}', true],
])('after acknowledging %s, a notice is needed: %s', (_, record, isNeeded) => {
  localStorage.clear();
  if (record) localStorage.setItem('od_accepted_legal', record);
  expect(needsNotice()).toBe(isNeeded);
  acceptLegal();
  expect(needsNotice()).toBe(false);
});
