/*
 * Plays a string into a KeptAudio, letter by letter, and compares the audio it still holds with
 * the expected string. Letters and dots become frames whose samples encode them, so the frames
 * that are left can be turned back into text. The other marks add no audio: they make a call, and
 * their place in the string decides which frames came before it.
 */
import { expect, test } from 'vitest';
import type { Pcm } from '../media';
import { KeptAudio } from './kept-audio';

const RATE = 1000;

/** Each letter is a tenth of a second, "." a quiet one, "!" the moment in which all its words are known, "|" a final text that comes, "1" one that takes up to a second to say. */
test.each([
  ['nothing is understood yet', 'aaa...bbb', 'aaa...bbb'],
  ['the pause behind the sentence stays', 'aaaaaaa.....|', '.....'],
  ['not even the end of its last word does', 'aaaaaaa...|', '...'],
  ['a text that comes late leaves the next sentence whole', 'aaaaa....bbbbbbbb|b', '....bbbbbbbbb'],
  ['nor does it take a next sentence that has ended too', 'aaaaa!....bbbbb....|', '....bbbbb....'],
  ['a breath in the middle of a sentence ends none', 'aaa....aaaa.....|', '.....'],
  ['the silence before a sentence doesn’t make it the next one', '....aaaaaaaa|', 'aaaaa'],
  ['what is understood isn’t heard as the beginning of the next sentence', 'aaaaaa....|bbbbbbbb|', 'bbbbb'],
  ['after an outage, only the sentence that has its text goes', 'aaaaaaaa....bbbbbbbb....cccccccc1', '....bbbbbbbb....cccccccc'],
  ['a quick speaker’s next sentence doesn’t go with it', 'aaaaaa....bbb....cccccccc1', '....bbb....cccccccc'],
  ['the gaps between words belong to them', 'a.a.a....bbbbbb....cc1', '....bbbbbb....cc'],
  ['nor does the silence before it count', '................aaaaaaaa....bbbbbbbb1', '....bbbbbbbb'],
  ['when nobody pauses, no more goes than was surely said', 'aaaaaabbbbbbbbbb1', 'aabbbbbbbbbb'],
])('%s', (_, said, kept) => {
  const audio = new KeptAudio(RATE);
  let known: Pcm | undefined;
  for (const letter of said) {
    // Without a "!" in the row, `known` stays undefined.
    if (letter === '!') known = audio.frames.at(-1);
    else if (letter === '|') audio.understood(known);
    else if (letter === '1') audio.understoodFirst(1);
    else audio.add(new Int16Array(RATE / 10).fill(letter === '.' ? 20 : 9000 + letter.charCodeAt(0)), true);
  }
  // One sample names the frame, as all of its samples are equal: 9097 gives "a", and 20 a dot.
  expect(audio.frames.map(([sample]) => (sample === 20 ? '.' : String.fromCharCode(sample! - 9000))).join('')).toBe(kept);
});
