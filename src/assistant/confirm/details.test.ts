/*
 * Renders the approval card of a made-up draft and compares its text with the draft's arguments,
 * since nothing may be sent that the user couldn't read first. Each test goes through
 * `visibleTextOf`, which takes one draft through grouping and `approvalCard` and returns the
 * card's words as a single string. `textsIn` flattens nested arguments into the texts to look for.
 */
import { render } from 'lit-html';
import { expect, test } from 'vitest';
import { withoutNulls } from '../../shell/without-nulls';
import type { Approval } from '../../core/drafts/draft';
import type { AgentRun } from '../runs/agent-run';
import { actionsIn, groupApprovals } from './groups';
import { approvalCard } from './screen';

/** The text that the approval screen shows above the buttons of a draft. */
async function visibleTextOf(draft: Partial<Approval>): Promise<string> {
  const runs = [{ id: 'r', pending_approvals: [{ id: 'a', risk: 'L2', tool_name: 'draft_external_email', ...draft }] }];
  // The JSON round trip drops keys that are `undefined`, just as they would be absent from a
  // parsed answer.
  const received = withoutNulls(JSON.parse(JSON.stringify(runs))) as AgentRun[];
  const card = document.createElement('div');
  render(approvalCard(groupApprovals(actionsIn(received), () => false)[0]!), card);
  // The card sets a field's text as its `value` property, which `textContent` doesn't include.
  const fields = Array.from(card.querySelectorAll('textarea'), ({ value }) => value);
  // Without this, an argument could pass as shown merely because a button's label has the same
  // words.
  card.querySelector('.actions')!.remove();
  return [card.textContent, ...fields].join('\n');
}

function textsIn(value: unknown): string[] {
  // Must come first: `typeof null` is 'object' as well, and `Object.values(null)` throws.
  if (value === null) return [];
  if (typeof value === 'object') return Object.values(value).flatMap(textsIn);
  return [value === true ? '是' : value === false ? '否' : String(value)];
}

const MAIL = { to: '王总', subject: '报价', preview: '您好' };
/**
 * 50 characters, so above `SURELY_TEXT` (40): under the unknown name `agenda` it counts as the
 * body and gets no line of its own.
 */
const AGENDA = '一、回顾上季度的销售；二、讨论新报价和交付日期；三、确定试点的客户、负责人和预算；四、约定下次会议。';

test.each<Partial<Approval>>([
  {
    tool_name: 'schedule_external_meeting',
    args: { with_who: ['王总', { name: '李总', email: 'li@b.cn' }], title: '评审', when: { start: '周四 15:00', end: '16:30' }, duration_min: 90 },
  },
  {
    tool_name: 'schedule_external_meeting',
    args: { when: [{ day: '周四', hours: [15, 16] }, { day: '周五', hours: [9] }] },
    preview: { details: { with_who: '王总', subject: '评审' } },
  },
  { args: { ...MAIL, to: { name: '王总', email: 'wang@a.cn' }, filename: ['报价单.pdf', '合同.pdf'] }, preview: { details: MAIL } },
  { args: { to: '王总', subject: '报价', body: ['第一段', '第二段'] } },
  { args: { body: ['给所有人'], content: '另一段', text: '' }, preview: { details: MAIL } },
  {
    args: {
      path: { folder: '合同', files: [{ name: 'a.pdf', size: 12 }] }, note: ['请今天回复'], record_id: 7, reply_all: true, encrypted: false,
    },
    preview: { details: MAIL },
  },
  { tool_name: 'draft_im_message', args: { to: '小林', subject: '急', text: { greeting: '你好', count: 2 }, copies: 0 } },
  { tool_name: 'create_project', args: { name: '官网', owner: ['小林'], budget: { amount: 50_000, currency: '元' } } },
  { tool_name: 'delete_documents', args: { documents: [{ id: 4, path: ['会议', '纪要.md'] }], name: { of: '清理' } } },
])('all arguments of a draft are shown above the send button: %o', async (draft) => {
  const shown = await visibleTextOf(draft);
  // Keeps the texts that are missing, so a failure names them. The quoted form also counts,
  // because the card of an unknown tool prints its arguments as JSON.
  expect(textsIn(draft.args).filter((text) => !shown.includes(text) && !shown.includes(JSON.stringify(text)))).toEqual([]);
});

test.each<[Partial<Approval>, lines: string]>([
  [
    {
      args: { cc: ['王总'], recipient: '王总', bcc: '您好', title: '报价', guest: '您好', filename: '报价', content: '您好' },
      preview: { details: MAIL },
    },
    '抄送：王总密送：您好guest：您好附件：报价',
  ],
  [{ args: { cc: AGENDA, agenda: AGENDA, attachments: AGENDA }, preview: { details: { preview: AGENDA } } }, `抄送：${AGENDA}附件：${AGENDA}`],
  [{ args: { to: '王总', email: 'wang@a.cn', cc: 'wang@a.cn' }, preview: { details: { ...MAIL, to: 'wang@a.cn' } } }, '收件人：王总抄送：wang@a.cn'],
  [{ tool_name: 'create_project', args: { path: '官网', name: '官网', reviewer: '小林', owner: '小林' } }, 'path：官网reviewer：小林'],
])('a copy or an attachment is listed even if its words stand elsewhere on the card, and nothing is listed twice: %o', async (draft, lines) => {
  // The detail lines follow each other without a gap, so a repeated argument in between would
  // break the match: in the first case, a line for `recipient` would part 抄送 from 密送.
  expect(await visibleTextOf(draft)).toContain(lines);
});

test('empty arguments of a draft take no line', async () => {
  const bare = await visibleTextOf({ args: MAIL, preview: { details: MAIL } });
  const args = { ...MAIL, cc: [], bcc: [''], when: { start: null, end: '' }, note: null, body: ' 您好\n' };
  expect(await visibleTextOf({ args, preview: { details: MAIL } })).toBe(bare);
});

test('addresses of a draft are shown without characters that reverse their letters; the mail’s text keeps them', async () => {
  // U+202E turns the letters after it around: `nc.a` would be read as `a.cn`.
  const shown = await visibleTextOf({ args: { to: 'wang@\u202Enc.a', subject: '报\u2067价', cc: 'li@\u202Enc.b', body: '\u200F您好' } });
  expect(shown).toContain('wang@nc.a');
  expect(shown).toContain('li@nc.b');
  // Exactly one such character is left in the whole text, the one in the body.
  expect(shown.match(/\p{Bidi_Control}/gu)).toEqual(['\u200F']);
});
