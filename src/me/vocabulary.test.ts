/*
 * Checks how a change alters the lists, and how the vocabulary copy and the stored vocabulary
 * beneath it behave when replies are late, refused or incomplete. The service fixture stands in
 * for the server, keeping what a PUT sends where a test needs it.
 */
import { service } from '../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { changeVocabulary, readVocabulary } from '../core/service-data/stored-vocabulary';
import { patchedFetch } from '../net/request';
import { signIn } from '../net/user.fixture';
import { changed, ownVocabulary } from './vocabulary';

// In the second case the same object comes back, so 'a' keeps its place instead of moving behind
// 'b'.
test.each([
  ['a word that is new', { list: 'terms', value: 'c', on: true }, ['p'], ['a', 'b', 'c']],
  ['a word that another device has added in the meantime', { list: 'terms', value: 'a', on: true }, ['p'], ['a', 'b']],
  ['a word taken out', { list: 'terms', value: 'a', on: false }, ['p'], ['b']],
  ['a pack that is off already', { list: 'packs', value: 'q', on: false }, ['p'], ['a', 'b']],
] as const)('changed vocabulary: %s', (_, change, packs, terms) => {
  expect(changed({ packs: ['p'], terms: ['a', 'b'] }, change)).toEqual({ packs, terms });
});

test('a word stored while the industry packs are loading stays in the list', async () => {
  window.fetch = patchedFetch as typeof fetch;
  // Some services send a word of digits as a number.
  let stored: unknown = { packs: [], terms: [996] };
  // Already resolved, so the first load passes; the next one gets a promise that stays open.
  let packs = Promise.resolve();
  service.reset(async ({ url, method, body }) => {
    if (method === 'PUT') stored = body;
    if (url.endsWith('packs')) await packs;
    return Response.json({ ok: true, data: stored });
  });
  signIn();
  const vocabulary = ownVocabulary();
  await vocabulary.load();
  let packsCome!: () => void;
  packs = new Promise((resolve) => (packsCome = resolve));
  // Deliberately not awaited: its reading of the vocabulary dates from before 'b', and storing 'b'
  // must make that reply outdated.
  const again = vocabulary.load();
  vocabulary.change({ list: 'terms', value: 'b', on: true });
  await vi.waitFor(() => expect(vocabulary.isStored).toBe(true));
  packsCome();
  await again;
  expect(vocabulary.shown!.terms).toEqual(['996', 'b']);
});

test('a word waits while the service refuses to read the vocabulary', async () => {
  service.reset(() => Response.json({ ok: false, error: { code: 'NOT_FOUND' } }, { status: 404 }));
  signIn();
  ownVocabulary().change({ list: 'terms', value: 'a', on: true });
  // Far shorter than the 30 seconds before another try, so exactly one request is expected.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect([service.calls.length, ownVocabulary().isStored]).toEqual([1, false]);
});

test('adding a word after an incomplete reply erases no others', async () => {
  let stored: { terms?: string[] } = { terms: ['a'] };
  // Requests other than those for packs, PUT included, take these in turn; after that, the stored
  // state is sent. The last two lack `terms`.
  const replies = [stored, { packs: ['p'] }, { packs: ['p'] }];
  service.reset(({ url, method, body }) => {
    if (url.endsWith('packs')) return Response.json({ ok: true, data: {} });
    if (method === 'PUT') stored = body as typeof stored;
    return Response.json({ ok: true, data: { packs: [], ...(replies.shift() ?? stored) } });
  });
  await readVocabulary();
  // Were missing terms taken as an empty list, ['b'] would be stored and 'a' lost. The change has
  // to fail instead.
  await expect(changeVocabulary((now) => ({ ...now, terms: [...(now.terms ?? []), 'b'] }))).rejects.toThrow();
  await changeVocabulary((now) => ({ ...now, terms: [...(now.terms ?? []), 'b'] }));
  expect(stored.terms).toEqual(['a', 'b']);
});
