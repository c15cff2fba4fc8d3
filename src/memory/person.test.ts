/*
 * Checks how replies about a person are completed, cleared of deleted recordings and drawn. Three
 * tests feed irregular replies straight to the pure functions, and the last one opens the sheet
 * against a fake service.
 */
import { service } from '../net/service.fixture';
import { expect, test } from 'vitest';
import { $$, recordings } from '../core';
import { filled, withoutDeleted } from './person';
import { openPersonSheet } from './person-sheet';

test('data from deleted recordings disappear from a person, also if the service sends numbers as ids', () => {
  const sent = {
    meetings: 3,
    timeline: [{ id: 1 }, { id: 2 }],
    unfulfilled_commitments: [{ content: '发报价', record_id: 1 }, { content: '复核预算' }],
    assigned_todos: [{ title: '发报价', record_id: 1 }],
  };
  // Hidden by the string "1" while the reply holds the number 1, so the test passes only if ids
  // become text first. The count goes from 3 to 3 − 2 + 1 = 2, and the commitment without a
  // recording stays.
  recordings.hide('1', true);
  expect(withoutDeleted(filled('林晓', sent as object))).toMatchObject({
    meetings: 2,
    timeline: [{ id: '2' }],
    unfulfilled_commitments: [{ content: '复核预算' }],
    assigned_todos: [],
  });
});

test('a recording without decisions and todos counts none, even if the service sends "0"', () => {
  // A count of "0" becomes the number 0, which is falsy, so the meetings fall back to the
  // timeline's length, 1.
  const sent = { meetings: '0', timeline: [{ id: 'a', decisions_count: '0', todos_count: '2' }] };
  expect(filled('林晓', sent as object)).toMatchObject({ meetings: 1, timeline: [{ id: 'a', decisions_count: 0, todos_count: 2 }] });
});

test('a person whose topics have gaps is shown with the others', () => {
  // Null is an object to typeof, so reading its name needs the optional access.
  expect(filled('林晓', { topics: [null, '预算', {}, { name: '选址' }] } as object).topics).toEqual(['预算', '选址']);
});

test('the first of thousands of recordings with a person appear at once, the others a moment later', async () => {
  const timeline = Array.from({ length: 1000 }, (_, place) => ({ id: `r${place}` }));
  service.reset(() => Response.json({ ok: true, data: { timeline } }));
  await openPersonSheet('林晓');
  const drawn = () => $$('.kx-row-link').length;
  // Checked right after opening: under 200 rows means that the sheet didn't wait for the complete
  // list.
  expect(drawn()).toBeLessThan(200);
  await expect.poll(drawn, { timeout: 30_000 }).toBe(1000);
});
