/*
 * Checks language detection on single texts, and the votes on a transcript that grows.
 */
import { expect, test } from 'vitest';
import { languages } from '../../core/ui/languages';
import { chineseShort } from '../languages';
import { detectLanguage, fastLanguage } from './detect-language';
import { voteOn, type LanguageVotes } from './language-votes';

test.each([
  ['你好', ''], ['你好世界今天', 'zh'], ['Привіт світ', 'uk'], ['Привет мир', 'ru'], ['今日は', 'ja'], ['Hello there', ''],
])('quick language detection: %s is "%s"', (text, language) => expect(fastLanguage(text)).toBe(language));

// "el perro" has one Spanish word, a score of 1, which doesn't exceed the bar of English. In "我们
// meeting 今天", 7 Latin letters outnumber 4 ideographs.
test.each([
  ['Hola, ¿qué tal?', 'es'], ['el perro', 'en'], ['Straße', 'de'], ['OK 好的', 'zh'], ['我们 meeting 今天', 'en'], ['Tôi không biết', 'vi'],
  ['Saya tidak tahu apa itu', 'id'], ['le que', 'en'], ['Jag är inte här', 'sv'], ['12:30', ''],
])('language detection in a sentence: %s is "%s"', (text, language) => expect(detectLanguage(text)).toBe(language));

// In the last case the votes end as en, zh, en, zh: two each, and the first language wins.
test.each<[string, string, string[], string[]]>([
  ['most sentences decide', '', ['Hello everyone. How are you? 我们开始吧。'], ['en']],
  ['one sentence isn’t enough', '', ['OK.'], []],
  ['one with letters of a single language is enough', 'en', ['¿Dónde está?'], ['es']],
  ['a change needs two sentences', 'ja', ['Hello there. 你好朋友们。', 'Good morning. 今天天气很好。'], ['en']],
])('change of the detected language: %s', (_, src, finals, changes) => {
  const found: LanguageVotes = { last: 0, votes: [], src };
  let text = '';
  // `voteOn` expects the whole text so far and counts only what is new, so the finals are joined.
  const heard = finals.map((final) => voteOn(found, (text += final), '')).filter(Boolean);
  expect(heard).toEqual(changes);
});

test('each language has a short name of its own', () => {
  expect(new Set(languages.map(({ code }) => chineseShort(code))).size).toBe(languages.length);
});
