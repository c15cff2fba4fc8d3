/*
 * Ties `LEGAL_VERSIONS` to the text of the two Markdown documents, then checks `needsNotice`
 * against stored records, right after `acceptLegal`, and after a mere correction.
 */
import { expect, test } from 'vitest';
import privacy from '../../odalen/legal/documents/privacy.md?raw';
import terms from '../../odalen/legal/documents/terms.md?raw';
import { acceptLegal, LEGAL_VERSIONS, needsNotice } from './versions';

test.each([['privacy', privacy], ['terms', terms]] as const)('users acknowledge the version that the document "%s" states', (name, text) => {
  // `exec` returns the first match and the m flag lets ^ match at each line start, so the second
  // pattern reads the topmost table row that begins with a digit: the newest version must stand
  // first.
  const [stated, newestInHistory] = [/^version: (.+)$/m, /^\| (\d[\d.]*) /m].map((pattern) => pattern.exec(text)?.[1]);
  expect([stated, newestInHistory]).toEqual([LEGAL_VERSIONS[name], LEGAL_VERSIONS[name]]);
});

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

test('a corrected document, whose version differs only in the third number, needs no notice', () => {
  acceptLegal();
  const { privacy } = LEGAL_VERSIONS;
  // `needsNotice` reads this shared object at each call. '1.7' becomes '1.7.1', which is cut to
  // '1.7' before the comparison; the old value is put back below.
  LEGAL_VERSIONS.privacy = `${privacy}.1`;
  expect(needsNotice()).toBe(false);
  LEGAL_VERSIONS.privacy = privacy;
});
