/*
 * Passes one mixed reply through tidy, which changes it in place.
 */
import { expect, test } from 'vitest';
import { tidy } from './tidy';

test('texts are texts, figures are figures, and what says nothing is absent', () => {
  // The outer summary is deleted as an object in a text field; tidy skips metadata, so its summary
  // stays.
  const reply = {
    title: 12, summary: { text: 'x' }, total_records: null, size: '12.5', count: 'many', duration_sec: 0, due: 1700000000,
    people: [{ name: ['x'], mentions: {} }, null], metadata: { summary: { of: 'another' }, related_records: [{ id: 'a' }] }, turns: [{ tool_calls: [{ name: 'write_note' }] }],
  };
  tidy(reply);
  // 'many' leaves count undefined, which toEqual treats as absent.
  expect(reply).toEqual({
    title: '12', size: 12.5, duration_sec: 0, due: 1700000000,
    people: [{}, null], metadata: { summary: { of: 'another' }, related_records: [{ id: 'a' }] }, turns: [{ tool_calls: [{ name: 'write_note' }] }],
  });
});
