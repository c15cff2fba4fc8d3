/*
 * Checks how `Subtitles` pairs source texts with translations that come as guesses, twice or out
 * of order. The table plays a list of texts in sequence and compares the resulting pairs. The
 * second test stops in the middle of a sentence, to check the running text and what a lost
 * connection leaves behind.
 */
import { expect, test } from 'vitest';
import { Subtitles } from './subtitles';

/** "s" and "t" are guesses at the source and the translation, "S" and "T" final texts. */
type Said = [kind: 's' | 'S' | 't' | 'T', text: string];

// In the row with the overtaking translation, 早上好 is final while the source is still the guess
// "Good mor". The pair is made with that guess, and later source texts rewrite it until "Good
// morning." is final. In the last row, 的。 finds no source waiting, so its pair has an empty one.
test.each<[string, Said[], [string, string][]]>([
  [
    'a guess is replaced, never appended',
    [['s', 'How'], ['t', '你'], ['s', 'How are'], ['S', 'How are you?'], ['t', '你好'], ['T', '你好吗？']],
    [['How are you?', '你好吗？']],
  ],
  ['pieces keep their spaces', [['S', 'the'], ['S', 'people\n'], ['T', '人们']], [['the people', '人们']]],
  ['a final text sent twice counts once', [['S', 'Hi.'], ['S', 'Hi.'], ['T', '嗨。'], ['T', '嗨。']], [['Hi.', '嗨。']]],
  ['a sentence that is said twice counts twice', [['S', 'Yes.'], ['T', '是。'], ['S', 'Yes.'], ['T', '是。']], [['Yes.', '是。'], ['Yes.', '是。']]],
  [
    'a translation that overtakes its source doesn’t double it',
    [['s', 'Good mor'], ['T', '早上好'], ['s', 'Good morning'], ['S', 'Good morning.'], ['S', 'Next.'], ['T', '下一个。']],
    [['Good morning.', '早上好'], ['Next.', '下一个。']],
  ],
  [
    'the next sentence may begin before the translation is there',
    [['S', 'One.'], ['s', 'Tw'], ['T', '一。'], ['S', 'Two.'], ['T', '二。']],
    [['One.', '一。'], ['Two.', '二。']],
  ],
  ['one sentence may be translated in two pieces', [['S', 'Long one.'], ['T', '长'], ['T', '的。']], [['Long one.', '长'], ['', '的。']]],
])('subtitles: %s', (_, said, expected) => {
  const subtitles = new Subtitles();
  for (const [kind, text] of said) {
    if (kind.toLowerCase() === 's') subtitles.takeSource(text, kind === 'S');
    else subtitles.takeTranslation(text, kind === 'T');
  }
  expect(subtitles.pairs.map(({ src, dst }) => [src, dst])).toEqual(expected);
  // Each row ends with its sentences complete, so a leftover guess would show up here.
  expect(subtitles.live).toEqual({ src: '', dst: '' });
});

test('the text includes unfinished sentences, and a sentence left without a translation is returned once', () => {
  const subtitles = new Subtitles();
  subtitles.takeSource('One.', true);
  subtitles.takeTranslation('一。', true);
  subtitles.takeSource('Two.', true);
  subtitles.takeSource('Thr', false);
  subtitles.takeTranslation('二', false);
  expect(subtitles.text).toEqual({ src: 'One. Two. Thr', dst: '一。二' });
  // Just the final "Two." is handed out. The guess 二 is dropped, while "Thr" stays live because
  // its sentence goes on.
  expect(subtitles.takeUntranslated()).toEqual({ src: 'Two.', dst: '' });
  expect(subtitles.takeUntranslated()).toBeUndefined();
  expect(subtitles.live.src).toBe('Thr');
});
