/*
 * Checks the sources in `RESULTS` against a faked `fetch` and compares what a user would read.
 * `found` puts recordings into `App.records`, answers each address from a table and turns every
 * row into "title | sub" under its heading. It calls `find` directly, so the time limit and the
 * fallback to local rows play no part there. The last test goes through `gather` instead, because
 * the count of failed sources exists only there.
 */
import { html, render } from 'lit-html';
import { afterEach, expect, test, vi } from 'vitest';
import { App, type Recording } from './core';
import { setNoteImports } from './core/records/name';
import { API } from './net';
import { RESULTS } from './results';
import { gather, type Findings } from './search/gather';

// Gives back the real `fetch`. `App.records` isn't reset by this, so each test sets its own
// recordings.
afterEach(() => vi.restoreAllMocks());

/**
 * A title or sub may be a string, a list of parts or a template. Letting lit render it into a
 * detached element reduces all of these to plain text.
 */
function text(template: unknown): string {
  const host = document.createElement('div');
  render(html`${template}`, host);
  return host.textContent!;
}

/** The global search results when the service replies with these data, and with nothing at other addresses. */
async function found(query: string, records: Recording[], answers: { [address: string]: object }): Promise<string[][]> {
  App.records = records;
  // Parameters are cut off before the lookup, so the keys of the table are bare addresses. An
  // address without an entry gets a successful reply with empty data, not an error.
  vi.spyOn(window, 'fetch').mockImplementation(async (address) =>
    Response.json({ ok: true, data: answers[String(address).split('?')[0]!] ?? {} }),
  );
  // `Promise.all` keeps the order of `RESULTS`, whichever source replies first, so the expected
  // groups can be listed in that order.
  const sections = await Promise.all(RESULTS.map(async ({ heading, find }) => ({ heading, rows: await find(query) })));
  return sections
    .filter(({ rows }) => rows.length > 0)
    .map(({ heading, rows }) => [heading, ...rows.map(({ title, sub }) => `${text(title)} | ${text(sub)}`)]);
}

// Each row holds the name, query, loaded recordings, replies and expected groups. In the first,
// recording 1 is in both places, and its local row is dropped because the hit has the same id. Its
// decision stays, since the id of that row is "1 预算减半". A start at second 0 still counts as a time
// and shows as 00:00.
test.each<[string, string, Recording[], { [address: string]: object }, string[][]]>([
  [
    'a recording found on the device and by the service is listed once, and its decisions too',
    '预算',
    [
      { id: '1', title: '预算会', decisions: ['预算减半'] },
      { id: '2', metadata: { people: ['预算员'] } },
    ],
    { [API.search]: { hits: [{ id: '1', title: '预算会', summary: '谈钱', score: 0.5, start_sec: 0 }] } },
    [['录音', '预算会 |  00:00 · 谈钱 · score 0.5', '未命名 | 本机', '决策：预算减半 | 预算会 · 纪要·决策']],
  ],
  [
    'translations show the matching segment',
    'hello',
    [],
    {
      [API.translateSessions]: {
        items: [
          {
            id: 't',
            kind: 'listen',
            lang_pair: 'zh:en',
            segments: [
              { src: '不', dst: 'no' },
              { src: ' 你好 ', dst: 'Hello' },
            ],
          },
        ],
      },
    },
    [['翻译', '[同传] 未命名会话 | zh:en · 你好 · Hello']],
  ],
  [
    'todos, files and people are filtered on the device',
    'LI',
    [],
    {
      [API.wsTodos]: {
        todos: [
          { title: 'call', owner: 'Li', risk_level: 'L1', record_title: 'x', due: '周五' },
          { title: 'list done', status: 'done' },
          { title: 'list postponed', status: 'snoozed' },
          { title: 'list cancelled', status: 'canceled' },
          { title: 'list deleted', status: 'deleted' },
          { title: 'list', record_title: 'y' },
          { title: 'other' },
        ],
      },
      [API.wsArtifacts()]: { artifacts: [{ filename: 'list.md', path: 'a/list.md', kind: 'doc' }, { path: 'li' }] },
      [API.aggPeople]: { people: [{ name: 'Li', meetings: 2, mentions: 3 }, {}] },
    },
    [
      ['待办', 'call | L1 · x · 截止 周五', 'list | y', 'list postponed | ', 'list done | '],
      ['产出', 'list.md | 产出 · doc'],
      ['人物', 'Li | 2 次会议 · 3 次提及'],
    ],
  ],
  ['special characters of patterns are searched literally', '.*', [{ id: '1', title: 'abc' }], {}, []],
])('global search: %s', async (_, query, records, answers, expected) => expect(await found(query, records, answers)).toEqual(expected));

// The hit brings only the stored title. The expected name comes from the loaded recording with the
// same id, which `hitRow` prefers to the hit.
test('global search shows a spoken note under the name that the list of recordings shows', async () => {
  setNoteImports({ 'card-1': true });
  const note = { id: '1', title: '卡片录音', transcript_preview: '记得买牛奶', metadata: { import_id: 'card-1' } };
  const hits = [{ id: '1', title: '卡片录音' }];
  expect(await found('牛奶', [note], { [API.search]: { hits } })).toEqual([['录音', '记得买牛奶 | ']]);
});

test('if the service can’t search, recordings found on the device are shown, but don’t count as the whole result', async () => {
  vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('offline'));
  App.records = [{ id: '1', title: '周会' }];
  const found: Findings[] = [];
  // The queries run one after the other, so the findings arrive in their order. Both count one
  // failed source: the first still has the local row, the second has no rows, and only `failed`
  // tells that apart from a search without results.
  for (const query of ['周会', '别的']) await gather(query, RESULTS.slice(0, 1), (findings) => found.push(findings));
  expect(found.map(({ sections, failed }) => [sections.flatMap(({ rows }) => rows.map(({ id }) => id)), failed])).toEqual([[['1'], 1], [[], 1]]);
});
