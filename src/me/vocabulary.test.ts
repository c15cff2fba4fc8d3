import { expect, test } from 'vitest';
import { changed } from './vocabulary';

test.each([
  ['a word that is new', { list: 'terms', value: 'c', on: true }, ['p'], ['a', 'b', 'c']],
  ['a word that another device has added meanwhile', { list: 'terms', value: 'a', on: true }, ['p'], ['a', 'b']],
  ['a word taken out', { list: 'terms', value: 'a', on: false }, ['p'], ['b']],
  ['a pack that is off already', { list: 'packs', value: 'q', on: false }, ['p'], ['a', 'b']],
] as const)('%s', (_, change, packs, terms) => expect(changed({ packs: ['p'], terms: ['a', 'b'] }, change)).toEqual({ packs, terms }));
