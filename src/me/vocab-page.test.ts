/*
 * Opens the vocabulary page on a list of 2000 terms to check that it fills in pieces.
 */
import { service } from '../net/service.fixture';
import { expect, test } from 'vitest';
import { enter } from './vocab-page';
import { ownVocabulary } from './vocabulary';

test('the first of thousands of words appear at once, the others a moment later', async () => {
  const terms = Array.from({ length: 2000 }, (_, index) => `词${index}`);
  service.reset(() => Response.json({ ok: true, data: { packs: [], terms } }));
  await ownVocabulary().load();
  const view = document.createElement('section');
  void enter({ view, signal: new AbortController().signal, returning: false });
  // Counted right after entering: the vocabulary is already loaded, so the first paint has the
  // list.
  expect(view.querySelectorAll('li').length).toBeLessThan(200);
  await expect.poll(() => view.querySelectorAll('li').length).toBe(2000);
});
