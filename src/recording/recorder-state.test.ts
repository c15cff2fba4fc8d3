import { expect, test } from 'vitest';
import { stateOf, wordOf } from './recorder-state';

test.each([
  ['nothing said since the tap: the wish', { wish: 'paused', word: null, silentLooks: 2 }, 'paused'],
  ['it does what is wanted', { wish: 'recording', word: 'recording', silentLooks: 0 }, 'recording'],
  ['it has paused by itself', { wish: 'recording', word: 'paused', silentLooks: 0 }, 'paused'],
  ['it goes on by itself', { wish: 'paused', word: 'recording', silentLooks: 0 }, 'recording'],
  ['it has ended in a pause', { wish: 'paused', word: 'ended', silentLooks: 1 }, 'ended'],
  ['it has long been silent', { wish: 'recording', word: 'recording', silentLooks: 3 }, 'unknown'],
  ['it never answered the tap', { wish: 'paused', word: null, silentLooks: 3 }, 'unknown'],
] as const)('%s', (_, known, state) => expect(stateOf(known)).toBe(state));

test.each([
  [{ recording: true, paused: false }, undefined, 'recording'],
  [{ recording: false, paused: true }, undefined, 'paused'],
  [{ recording: false, paused: false }, 'recording', 'ended'],
  [{ recording: true }, undefined, 'recording'],
  [{ recording: false }, undefined, null],
  [{ recording: true }, 'paused_storage', 'paused'],
  [{ recording: false }, 'paused', 'paused'],
  [{ recording: false }, 'interrupted', 'ended'],
  [{}, 'recording', 'recording'],
] as const)('the shell says %o and lists it as %s: %s', (status, listed, word) => expect(wordOf(status, listed)).toBe(word));
