/*
 * Checks the three-way merge of two corrections of one text, where they combine and where they
 * clash.
 */
import { expect, test } from 'vitest';
import { joined } from './merge-corrections';

// Columns: label, original, this correction, the current text, the merge. In the last row 对。
// repeats, so it can't serve as a common place.
test.each([
  ['elsewhere after it', '甲。乙。丙。', '甲1。乙。丙。', '甲。乙。丙23。', '甲1。乙。丙23。'],
  ['elsewhere before it', '甲。乙。丙。', '甲。乙。丙。丁。', '乙。丙。', '乙。丙。丁。'],
  ['elsewhere on both sides of it', '甲。，。乙。；。丙。', '甲。，。乙1。；。丙。', '甲2。，。乙。；。丙3。', '甲2。，。乙1。；。丙3。'],
  ['in the same sentence', '发布定在下周一，由小林负责。', '发布定在下周二，由小林负责。', '发布定在下周一，由小陈负责。', '发布定在下周二，由小陈负责。'],
  ['the same elsewhere', '甲乙', '甲丙乙', '甲丙乙', '甲丙乙'],
  ['nothing elsewhere', '甲乙', '', '甲乙', ''],
  ['among sentences that repeat', '对。甲。对。乙。对。', '对。甲1。对。乙。对。', '对。甲。对。乙2。', '对。甲1。对。乙2。'],
])('both corrections stay when %s was changed', (_, corrects, text, now, both) => {
  expect(joined({ text, corrects }, now)).toEqual({ mine: both, theirs: both, clashes: [] });
});

// 丙。 is the first sentence common to all three texts, so 乙。 joins the clash although only one side
// changed it.
test('only sentences that both corrections have changed are conflicts', () => {
  expect(joined({ corrects: '甲。乙。丙。', text: '甲1。乙。丙。丁。' }, '甲2。乙3。丙。')).toEqual({
    mine: '甲1。乙。丙。丁。',
    theirs: '甲2。乙3。丙。丁。',
    clashes: [{ mine: '甲1。乙。', theirs: '甲2。乙3。' }],
  });
});
