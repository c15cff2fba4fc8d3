/*
 * Checks which drafts are taken for one action, which of them leads, and in what order the groups
 * come. Small builders make approvals and runs, and `groups` sends them through `actionsIn` and
 * `groupApprovals`, the same two steps that the screen relies on. A wrong merge is the costly
 * mistake, because the duplicates of a group are refused along with the decision on its leader.
 * That's why many cases expect two near-identical drafts to stay apart.
 */
import { expect, test } from 'vitest';
import type { Approval } from '../../core/drafts/draft';
import type { AgentRun } from '../runs/agent-run';
import { actionsIn, draftsOf, groupApprovals } from './groups';

const mail = (id: string, to: string, subject: string, risk: 'L1' | 'L2' = 'L2'): Approval =>
  ({ id, tool_name: 'draft_external_email', risk, preview: { details: { to, subject } } });
const run = (id: string, updated_at: number, ...pending_approvals: Approval[]): AgentRun => ({ id, updated_at, pending_approvals });
/**
 * Writes each group as approval ids with the leader first, such as '2+1+3'. `chosen` is a full
 * draft id, with the run's id in front, such as 'a 1'.
 */
const groups = (runs: AgentRun[], chosen = '') =>
  groupApprovals(actionsIn(runs), (id) => id === chosen).map((group) => draftsOf(group).map(({ approval }) => approval.id).join('+'));

test('one action drafted several times is one group, led by its newest draft or the one that the user changes', () => {
  const runs = [
    run('a', 1, mail('1', '王总', '关于报价的确认')),
    run('b', 5, mail('2', ' 王总 ', '「报价」确认！')),
    run('c', 5, mail('3', '王总', '报价确认')),
    run('d', 9, mail('4', '李总', '报价确认')),
  ];
  // All three subjects normalise to 报价确认. Drafts 2 and 3 are equally new (5), and on a tie the
  // earlier one leads; the duplicates keep the order of the runs.
  expect(groups(runs)).toEqual(['2+1+3', '4']);
  expect(groups(runs, 'a 1')).toEqual(['1+2+3', '4']);
});

test('important actions come first; unknown tools are never merged', () => {
  const other = (id: string): Approval => ({ id, tool_name: 'archive', risk: 'L1', args: { x: 1 } });
  // Drafts 1 and 2 have the same content, yet an unknown tool's deed is the draft's own id, so
  // they can't meet.
  expect(groups([run('a', 1, other('1'), other('2'), mail('3', '王总', '合同'))])).toEqual(['3', '1', '2']);
});

test('drafts of different actions are never grouped: one of them would be refused unread', () => {
  // Without `to` there is no subject either. Drafts 3 and 4 then have no matter to compare, and
  // each falls back on its own id instead of sharing an empty deed.
  const bare = (id: string, to?: string): Approval => ({ id, tool_name: 'draft_external_email', args: { to, subject: to && '报价' } });
  const four = [run('a', 1, bare('1', '王总')), run('b', 2, bare('2', '李总')), run('c', 3, bare('3')), run('d', 4, bare('4'))];
  expect(groups(four)).toEqual(['1', '2', '3', '4']);
  const addressed = (id: string, email?: string): Approval => ({ ...mail(id, '王总', '报价'), args: { email } });
  const three = [
    run('a', 1, addressed('1', 'wang@a.cn')),
    run('b', 2, addressed('2', 'wang@b.cn')),
    run('c', 3, addressed('3', 'Wang@a.cn')),
  ];
  expect(groups(three)).toEqual(['3+1', '2']);
  const message = (id: string, preview: string): Approval =>
    ({ id, tool_name: 'draft_im_message', preview: { details: { to: '小林', preview } } });
  const meeting = (id: string, with_who: string): Approval =>
    ({ id, tool_name: 'schedule_external_meeting', preview: { details: { with_who, subject: '例会', preview: '您好' } } });
  const unseen = (id: string, with_who: string): Approval =>
    ({ id, tool_name: 'schedule_external_meeting', args: { with_who: [with_who], subject: '例会', body: '您好' } });
  const meetings = [
    run('a', 1, meeting('1', '王总'), meeting('2', '李总')),
    run('b', 2, meeting('3', '客户王总')),
    run('c', 3, unseen('4', '李总')),
  ];
  // A meeting's deed leaves out the people, so all four share one at first. Draft 2 differs from 1
  // within the same run and moves to the next key; 3 joins 1 because 客户王总 contains 王总, and 4
  // passes over that group to join 2.
  expect(groups(meetings)).toEqual(['3+1', '4+2']);
  // Messages have no subject: their text is the matter, and 请发报价 without its courtesy equals 发报价.
  expect(groups([run('a', 1, message('1', '发报价'), message('2', '订会议室')), run('b', 2, message('3', '请发报价'))])).toEqual(['3+1', '2']);
});

const message = (preview: string): Partial<Approval> => ({ tool_name: 'draft_im_message', preview: { details: { to: '小林', preview } } });
const written = (subject: string, preview: string): Partial<Approval> =>
  ({ tool_name: 'draft_external_email', preview: { details: { to: '王总', subject, preview } } });
const meeting = (when: string, preview = ''): Partial<Approval> =>
  ({ tool_name: 'schedule_external_meeting', args: { when }, preview: { details: { with_who: '王总', subject: '评审会', preview } } });

// Where a subject is given, both drafts have the same deed unless the subjects differ, so the
// numbers and dates in their contents must tell them apart. Without a subject the text itself is
// compared: 请查收：附上报价 loses only 请, and the 查收 that remains makes it another action.
test.each<[Partial<Approval>, Partial<Approval>, isOne: boolean]>([
  [message('报价 1.5 万'), message('报价 15 万'), false],
  [message('请把周报发我'), message('请把报价发我'), false],
  [message('取消订单'), message('不要取消订单'), false],
  [message('麻烦把报价发我一下，谢谢！'), message('请把报价发我'), true],
  [written('报价 1.5 万', '…'), written('报价 15 万', '…'), false],
  [written('报价', '附上报价，共 15,000 元，请确认。'), written('报价', '您好：这是 15000 元的报价，周五前有效。'), true],
  [written('报价', '单价三万'), written('报价', '单价 4 万'), false],
  [written('', '附上报价'), written('', '附上合同'), false],
  [written('', '附上报价'), written('', '请查收：附上报价'), false],
  [written('', '附上报价'), written('', '附上报价。'), true],
  [meeting('周四 15:00'), meeting('周五 15:00'), false],
  [meeting('周四 15:00'), meeting('下周四 15:00'), false],
  [meeting('2026-08-06 15:00'), meeting('8月7日 15:00'), false],
  [meeting('8/6 15:00'), meeting('8/7 15:00'), false],
  [meeting('2026/8/6'), meeting('8月6日'), true],
  [written('订货', '请发 10 台'), written('订货', '请发 100 台'), false],
  [meeting('', '星期四见'), meeting('', '周五见'), false],
  [meeting('2026-08-06T15:00'), meeting('8月6日下午 3 点'), true],
])('drafts %o and %o count as one action: %s', (one, other, isOne) => {
  // Each draft gets its own run, because within one run any difference in content already makes
  // two actions, and the rows that expect one would fail.
  const runs = [one, other].map((draft, index) => run(`${index}`, index, { id: `${index}`, tool_name: '', ...draft }));
  expect(groups(runs)).toHaveLength(isOne ? 1 : 2);
});
