/*
 * Checks sections by rendering its rows to plain text, one line for each row, so the cases cover
 * the choice, order and wording of results but not their markup or targets.
 */
import { html, render } from 'lit-html';
import { expect, test } from 'vitest';
import type { Recording } from '../records';
import { sections } from './results';
import type { Answers } from './sources';

/**
 * Titles and subs may be strings, lists or templates; rendering them is the one way to compare
 * them all as text.
 */
function text(template: unknown): string {
  const host = document.createElement('div');
  render(html`${template}`, host);
  return host.textContent!;
}

const found = (query: string, records: Recording[], answers: Answers) =>
  sections(query, records, answers).map(({ name, rows }) => [name, ...rows.map(({ title, sub }) => `${text(title)} | ${text(sub)}`)]);

// In the first case the service's hit removes the local copy of '1', yet its decision stays, since
// decisions come from the loaded recordings. Recording '2' fits through its people only. In the
// third, 'call' fits through its owner, and the file without a filename is dropped.
test.each<[string, string, Recording[], Answers, string[][]]>([
  [
    'a recording that both know is listed once, its decisions besides',
    '预算',
    [{ id: '1', title: '预算会', decisions: ['预算减半'] }, { id: '2', metadata: { people: ['预算员'] } }],
    { records: [{ id: '1', title: '预算会', summary: '谈钱', score: 0.5, start_sec: 0 }] },
    [['录音', '预算会 | 00:00 · 谈钱 · score 0.5', '未命名 |  · 本机', '决策：预算减半 | 预算会 · 纪要·决策']],
  ],
  [
    'translations show the part that fits',
    'hello',
    [],
    { translations: [{ id: 't', kind: 'listen', lang_pair: 'zh:en', segments: [{ src: '不', dst: 'no' }, { src: ' 你好 ', dst: 'Hello' }] }] },
    [['翻译', '[同传] 未命名会话 | zh:en · 你好 · Hello']],
  ],
  [
    'todos, files and people are filtered here',
    'LI',
    [],
    {
      todos: [{ title: 'call', owner: 'Li', risk_level: 'L1', record_title: 'x', due: '周五' }, { title: 'other' }],
      artifacts: [{ filename: 'list.md', path: 'a/list.md', kind: 'doc' }, { path: 'li' }],
      people: [{ name: 'Li', meetings: 2, mentions: 3 }, {}],
    },
    [['待办', 'call | L1 · x · 截止 周五'], ['产出', 'list.md | 产出 · doc'], ['人物', 'Li | 2 次会议 · 3 次提及']],
  ],
  ['characters of a pattern are characters', '.*', [{ id: '1', title: 'abc' }], {}, []],
])('%s', (_, query, records, answers, expected) => expect(found(query, records, answers)).toEqual(expected));
