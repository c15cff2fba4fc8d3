import { expect, test } from 'vitest';
import { KeptAudio } from './kept-audio';

const RATE = 1000;

/** Each letter is a tenth of a second, "." a quiet one, "|" a final text that comes at this moment, "1" one that takes up to a second to say. */
test.each([
  ['nothing is understood yet', 'aaa...bbb', 'aaa...bbb'],
  ['the pause behind the sentence stays', 'aaaaaaa.....|', '.....'],
  ['not even the end of its last word does', 'aaaaaaa...|', '...'],
  ['a text that comes late leaves the next sentence whole', 'aaaaa....bbbbbbbb|b', '....bbbbbbbbb'],
  ['a breath in the middle of a sentence ends none', 'aaa....aaaa.....|', '.....'],
  ['the silence before a sentence doesn’t make it the next one', '....aaaaaaaa|', 'aaaaa'],
  ['what is understood isn’t heard as the beginning of the next sentence', 'aaaaaa....|bbbbbbbb|', 'bbbbb'],
  ['after an outage, only the sentence that has its text goes', 'aaaaaaaa....bbbbbbbb....cccccccc1', '....bbbbbbbb....cccccccc'],
  ['a quick speaker’s next sentence doesn’t go with it', 'aaaaaa....bbb....cccccccc1', '....bbb....cccccccc'],
  ['nor does the silence before it count', '................aaaaaaaa....bbbbbbbb1', '....bbbbbbbb'],
  ['when nobody pauses, no more goes than was surely said', 'aaaaaabbbbbbbbbb1', 'aabbbbbbbbbb'],
])('%s', (_, said, kept) => {
  const audio = new KeptAudio(RATE);
  for (const letter of said) {
    if (letter === '|') audio.understood();
    else if (letter === '1') audio.understoodFirst(1);
    else audio.add(new Int16Array(RATE / 10).fill(letter === '.' ? 20 : 9000 + letter.charCodeAt(0)), true);
  }
  expect(audio.frames.map(([sample]) => (sample === 20 ? '.' : String.fromCharCode(sample! - 9000))).join('')).toBe(kept);
});
