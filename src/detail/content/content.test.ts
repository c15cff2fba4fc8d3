import { describe, expect, test } from 'vitest';
import type { Recording } from '../../core';
import { wellFormed } from '../../core/records/well-formed';
import { drawMindMap, treeOfMinutes } from './mind-tree';
import { noMinutes, sentencesOf, todosOf } from './minutes';
import { newWords } from './new-words';
import { afterSilence } from './silence';
import { initialOf, peopleCount, speakersOf } from './speakers';
import { sentenceAt, turnsOf } from './turns';

// The cases fix which reason wins. Existing minutes count more than any status, and a pending
// transcription more than a failed one. Only the boolean `true` means pending: the text 'true'
// gives 'no-transcript'.
describe('why there are no minutes', () => {
  test.each<[string, Partial<Recording>, ReturnType<typeof noMinutes>]>([
    ['a summary', { summary: '好', enrichment_status: 'processing' }, undefined],
    ['one todo alone', { todos: [{ title: '写纪要' }] }, undefined],
    ['still transcribing after a failure', { metadata: { asr_pending: true, asr_failed: true } }, 'pending'],
    ['a pending mark that is no flag', { metadata: { asr_pending: 'true' as never } }, 'no-transcript'],
    ['no speech', { metadata: { asr_failed: true, asr_failure_reason: 'no_valid_audio' } }, 'no-audio'],
    ['failed, though there was speech', { metadata: { asr_failed: true } }, 'no-transcript'],
    ['text of blanks', { transcript: ' \n' }, 'no-transcript'],
    ['text but no summary', { transcript: '你好', enrichment_status: 'failed' }, 'not-made'],
  ])('%s', (_, record, reason) => expect(noMinutes({ id: 'r', ...record })).toBe(reason));
});

test('a summary is cut into sentences that can be looked up, and keeps its paragraphs', () => {
  // `startsLine` marks a sentence after a line break, so the very first one doesn't have it. Of
  // two question marks one is kept, and the two shortest sentences aren't traceable.
  expect(sentencesOf('好的，就这样。发布定在下周一！\n谁来负责？？小林').map(({ text, startsLine, traceable }) => [text, startsLine, traceable])).toEqual([
    ['好的，就这样。', false, true],
    ['发布定在下周一！', false, true],
    ['谁来负责？', true, false],
    ['小林', false, false],
  ]);
});

test('todos without an id are identified by their index', () => {
  const record: Recording = { id: 'r', todos: [{ title: '甲' }, { tid: 't9', title: '乙', owner: ' ', due: 'today' }, { title: '丙', owner: '小林' }] };
  expect(todosOf(record)).toEqual([
    { id: 'r:0', title: '甲', owner: '', due: '' },
    { id: 't9', title: '乙', owner: '', due: '今天' },
    { id: 'r:2', title: '丙', owner: '小林', due: '' },
  ]);
});

const said = (speaker: string, start_sec: number, end_sec = start_sec + 5) => ({
  speaker,
  text: `${speaker}${start_sec}`,
  start_sec,
  end_sec,
});

test('a long speech is split into paragraphs of about a minute', () => {
  // The sentence at 30 s joins the paragraph begun at 0 s, the one at 61 s starts another. A
  // change of speaker splits at 66 s and again at 70 s.
  const segments = [said('甲', 0), said('甲', 30), said('甲', 61), said('乙', 66), said('甲', 70)];
  expect(turnsOf(segments).map(({ label, time, sentences }) => [label, time, sentences.length])).toEqual([
    ['甲', '00:00', 2],
    ['甲', '01:01', 1],
    ['乙', '01:06', 1],
    ['甲', '01:10', 1],
  ]);
});

// Each row holds the start of the first sentence, the position and the expected index, where -1
// means that nothing has begun. In the last row two sentences begin at 5 s, and the earlier one is
// current.
test.each([
  [0, -1, -1], [0, 0, 0], [2, 0, -1], [2, 4.9, 0], [2, 5, 2], [2, 19, 2], [2, 99, 4], [5, 7, 0],
])('if the first sentence begins at %s s, at %s s sentence %s is current', (first, position, index) => {
  // Two others have no time: the service sends nothing, or 0.
  expect(sentenceAt([first, undefined, 5, 0, 20].map((start_sec) => ({ text: '', start_sec })), position)).toBe(index);
});

// Each row holds the start and end of the sentences, the position and the time to skip to, if any.
// A gap of 1.4 s is no silence but one of 2 s is, except close to its edges. A sentence whose end
// isn't known may still be going on, so nothing is skipped after it until a later sentence with an
// end.
test.each<[string, [start?: number, end?: number][], number, number | undefined]>([
  ['a short pause', [[0, 10], [11.4]], 10.5, undefined],
  ['a long pause', [[0, 10], [12]], 10.3, 12],
  ['right after the last word', [[0, 10], [12]], 10.1, undefined],
  ['right before the next word', [[0, 10], [12]], 11.9, undefined],
  ['after a sentence without an end', [[0], [60]], 30, undefined],
  ['after a sentence that ends as it begins', [[5, 5], [60]], 30, undefined],
  ['around a sentence without times', [[0, 10], [], [60]], 30, undefined],
  ['around a sentence with 0 for both times', [[0, 10], [0, 0], [60]], 30, undefined],
  ['a pause after later sentences', [[0, 10], [], [20, 25], [60]], 30, 60],
  ['while an interrupted speaker goes on', [[0, 50], [5, 6], [60]], 30, undefined],
  ['when that speaker has finished', [[0, 50], [5, 6], [60]], 51, 60],
])('silence: %s', (_, times, position, target) => {
  expect(afterSilence(times.map(([start_sec, end_sec]) => ({ text: '', start_sec, end_sec })), position)).toBe(target);
});

// A list or number of speakers in the metadata goes before the labels of the segments. An empty
// list of segments means nobody, but no information at all means one person.
test.each([
  [{ metadata: { speakers: ['甲', '乙', '丙'] } }, 3],
  [{ metadata: { speakers: 4 }, segments: [said('甲', 0)] }, 4],
  [{ segments: [said('甲', 0), said('乙', 5), said('甲', 9)] }, 2],
  [{ segments: [] }, 0],
  [{}, 1],
])('people in %j: %i', (record, count) => expect(peopleCount({ id: 'r', ...record })).toBe(count));

test('speakers are sorted by talk time', () => {
  const record: Recording = { id: 'r', metadata: { diarization: { talk_time: { 甲: 10, 乙: 30 } } } };
  // The shares are percentages of the 40 s of talk: 30 s make 75.
  expect(speakersOf(record)).toEqual([{ label: '乙', seconds: 30, share: 75 }, { label: '甲', seconds: 10, share: 25 }]);
  // A number in the label is preferred to its first character, and an emoji must not be cut in
  // half.
  expect(['说话人12', 'Anna', '😀', '?'].map(initialOf)).toEqual(['12', 'A', '😀', '?']);
});

// The rows give the later text first, whereas `newWords` takes the earlier one first.
test.each([
  ['only words that were not there before', '用Q2-plan，不用Q1', '用Q1，不用', ['用Q2-plan', '不用Q1']],
  ['nothing for a deletion', '你好', '你好世界', []],
  ['no common words', '我们', '', []],
  ['at most three', '张三，李四，王五，赵六', '', ['张三', '李四', '王五']],
])('new words: %s', (_, after, before, words) => expect(newWords(before, after)).toEqual(words));

test('the mind map built from the minutes reads names from objects and ignores other values', () => {
  // `people` is a text and no list, so it yields no branch, and the blank topic yields no leaf.
  const record = wellFormed({ id: 'r', topics: [{ name: '版本' }, ' '], people: '小林', todos: ['写周报'] } as unknown as Recording);
  expect(treeOfMinutes(record)?.children).toEqual([
    { label: '核心议题', children: [{ label: '版本' }] },
    { label: '待办', children: [{ label: '写周报' }] },
  ]);
});

const leaf = (...labels: string[]) => labels.map((label) => ({ label }));

test('each label of a mind map that has no readable translation stays as it is', () => {
  // A blank and an object are no translations. Looking up 'constructor' finds the function that
  // every plain object inherits, which mustn't be taken for one either.
  const translated = { 会议: 'Meeting', 甲: ' ', 乙: {} as never };
  const { root } = drawMindMap({ label: '会议', children: leaf('甲', '乙', 'constructor') }, translated)!;
  expect([root, ...root.children].map(({ lines }) => lines.join(''))).toEqual(['Meeting', '甲', '乙', 'constructor']);
});

test('the layout of a mind map', () => {
  const drawing = drawMindMap({
    label: '周会',
    children: [
      { label: '关键决策', children: leaf('Q2 上线', '周四再同步评估结果') },
      { label: ' ', children: leaf('不画') },
      { label: '待办', children: leaf('后端依赖评估') },
    ],
  })!;
  const { width, height, root } = drawing;
  // The width is that of the last column plus the margin: 192 + 106 + 10. The height comes from
  // the branches, which need 70 and 35 with a gap of 10, plus two margins of 10.
  expect([width, height]).toEqual([308, 135]);
  // A parent stands midway between its first and last child: (45 + 107.5) / 2 = 76.25. The branch
  // with a blank label is left out together with its leaf.
  expect(root).toMatchObject({ x: 10, y: 76.25, width: 50, height: 35 });
  expect(root.children.map(({ x, y }) => [x, y])).toEqual([[94, 45], [94, 107.5]]);
  expect(root.children[0]!.children[0]).toMatchObject({ x: 192, width: 55, height: 25 });
  // A box alone takes its height of 35 plus 6, and the margins make that 61.
  expect(drawMindMap({ label: '会议' })).toMatchObject({ width: 70, height: 61 });
  expect(drawMindMap({ label: ' ', children: leaf('甲') })).toBeUndefined();
  // A line of this level holds 10 CJK characters. With 'planning' the first would have 19 narrow
  // ones, 19 × 0.56 = 10.64, so it breaks before that word.
  expect(drawMindMap({ label: '周会', children: leaf('Q2 release planning 的风险') })!.root.children[0]!.lines).toEqual([
    'Q2 release',
    'planning 的风险',
  ]);
});
