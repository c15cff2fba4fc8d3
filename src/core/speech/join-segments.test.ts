/*
 * Checks how odJoinSeg joins pairs in several scripts, with a word cut after one letter and an
 * empty piece.
 */
import { expect, test } from 'vitest';
import { odJoinSeg } from './join-segments';

test.each([
  ['今天', '天气', '今天天气'],
  ['你好。', 'Hello', '你好。Hello'],
  ['Good', 'morning', 'Good morning'],
  ['over t', 'here', 'over there'],
  ['I', 'am', 'I am'],
  ['안녕', '하세요', '안녕 하세요'],
  ['', ' alone ', 'alone'],
])('joined speech: %s + %s', (one, other, together) => expect(odJoinSeg(one, other)).toBe(together));
