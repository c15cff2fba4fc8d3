/*
 * Runs the decisions on drafts end to end against a fake service and a fake clock. A test sets
 * what the service lists in `runs` and how it replies to a decision in `answer`, then calls
 * `load`, since `groups` gives only the drafts of the recording loaded last. It decides, refuses
 * or edits, and checks the requests sent, the stored decisions, the toasts and the texts kept for
 * copying. `runs` and `answer` are shared by the tests, so each sets the ones it depends on.
 */
import { service } from '../../net/service.fixture';
import { beforeEach, expect, test, vi } from 'vitest';
import { App } from '../../core';
import { decisionsOn } from '../../core/drafts/stored-decisions';
import { userLeaves } from '../../net/user-change';
import { decideHere, editText, followOutcomes, goneDrafts, groups, hasSent, isSentAsAnother, load, dismissGone, shown } from './approvals';
import { refuseAll } from './decide';
import { draftText } from './text';

/**
 * A run with a single draft. The approval id is the same in each, so drafts differ by their run
 * id. Mails with the same subject count as one action although their bodies differ; 合同 instead of
 * 报价 makes another action.
 */
const mail = (id: string, subject = '报价', updated_at = 1) => {
  const preview = { details: { to: '王总', subject, preview: `附上${subject} ${id}` } };
  return { id, updated_at, status: 'awaiting_approval', pending_approvals: [{ id: '1', tool_name: 'draft_external_email', preview }] };
};

/** The runs that the service lists, and its reply to a decision. */
let runs: object[] = [];
/**
 * Answers single decisions and bulk refusals alike. Only a single decision has `approved` at the
 * top level; in a bulk request it is inside `items`, so here it is undefined and takes the branch
 * of a refusal.
 */
let answer: (sent: { approved?: boolean }) => Response | Promise<Response>;
const noNetwork = () => Promise.reject(new TypeError('no network'));

const toast = () => document.querySelector('#kx-toast')?.textContent ?? '';

beforeEach(() => {
  vi.useFakeTimers();
  userLeaves();
  vi.advanceTimersByTime(1);
  // `runs` is looked up at each request, so assigning a new list is enough to change what the next
  // read finds.
  service.reset(({ method, body }) => (method === 'POST' ? answer(body as object) : Response.json({ ok: true, data: { runs } })));
  localStorage.setItem('kestro_user', '{"id":"anna"}');
  return () => void vi.useRealTimers();
});

const decideFirst = (approved: boolean) => outcomeOf(decideHere(groups()[0]!, approved));

/** Moves the fake clock until a decision has its outcome. */
async function outcomeOf(decision: Promise<boolean>): Promise<boolean> {
  // Awaiting the decision directly would hang, because the pauses between looks at the runs pass
  // only when the fake clock is moved. A lost answer can take 75 seconds of them: five of 1 s and
  // seven of 10 s.
  const settled = vi.fn();
  void decision.then(settled);
  while (settled.mock.calls.length === 0) await vi.advanceTimersByTimeAsync(500);
  return settled.mock.calls[0]![0] as boolean;
}

test('signing out while drafts are refused: nothing is approved or refused as the next user', async () => {
  answer = () => new Promise(() => undefined);
  runs = [mail('a'), mail('b'), mail('c', '合同')];
  await load('r');
  const decided = decideHere(groups()[0]!, true);
  // This is the refusal of the copy, which goes out before the approval itself. As it gets no
  // answer, the approval is still unsent when the user leaves.
  await vi.waitFor(() => expect(service.to('approve-bulk')).toHaveLength(1));
  const refused = refuseAll('r', groups());
  await vi.waitFor(() => expect(service.to('approve-bulk')).toHaveLength(2));
  userLeaves();
  localStorage.setItem('kestro_user', '{"id":"ben"}');
  expect(await decided).toBe(false);
  await refused;
  // `prepare` swallows the failed refusal of the copy, so the check of the signal after it is what
  // keeps the approval from going out with the next user signed in.
  expect([service.to('approve'), service.to('approve-bulk').length, decisionsOn('r')]).toEqual([[], 2, []]);
});

test('refusing all drafts doesn’t wait for a mail that is being sent: the app may be closed before', async () => {
  // Some services accept refusals without a result for each.
  answer = ({ approved }) => (approved ? new Promise(() => undefined) : new Response(null, { status: 204 }));
  runs = [mail('v'), mail('w', '合同')];
  await load('r');
  void decideHere(groups()[0]!, true);
  await vi.waitFor(() => expect(service.to('approve')).toHaveLength(1));
  await refuseAll('r', groups());
  expect(service.to('approve-bulk').map(({ body }) => body)).toEqual([{ items: [{ run_id: 'w', approval_id: '1', approved: false }] }]);
  // 1/1 counts only w, the one draft open to refusal. The other one is v, which is locked by its
  // approval.
  expect(toast()).toBe('已拒绝 1/1，另有 1 份可能正在发出');
});

test('a mail whose approval got no reply is neither refused nor sent as a duplicate until its outcome is known', async () => {
  answer = noNetwork;
  runs = [mail('a')];
  await load('r');
  void decideHere(groups()[0]!, true);
  await vi.waitFor(() => expect(service.to('approve')).toHaveLength(1));
  // Another role drafts the same mail, and the user refuses all drafts.
  runs = [mail('a'), mail('b', '报价', 2)];
  await load('r');
  // b is newer, 2 against 1, yet a leads the group: a draft with a decision or an attempt keeps
  // its place, so its open outcome stays in view.
  expect(groups()).toMatchObject([{ run: { id: 'a' }, duplicates: [{ run: { id: 'b' } }] }]);
  answer = () => Response.json({ ok: true, data: { results: [{ ok: true }] } });
  await refuseAll('r', groups());
  expect(service.to('approve-bulk').map(({ body }) => body)).toEqual([{ items: [{ run_id: 'b', approval_id: '1', approved: false }] }]);
  await vi.waitFor(() => expect(toast()).toBe('已拒绝 1/1，另有 1 份可能正在发出'));
  // The first mail has gone out after all.
  runs = [{ ...mail('a'), pending_approvals: [] }, mail('c', '报价', 3)];
  await load('r');
  expect(groups()).toMatchObject([{ run: { id: 'c' }, duplicates: [] }]);
  expect(isSentAsAnother(groups()[0]!), 'the user is told').toBe(true);
  expect(service.to('approve')).toHaveLength(1);
});

test('during an outage, the outcome of an approval is looked for ever more seldom, never by a hidden page, and found after it', async () => {
  const screen = new AbortController();
  answer = noNetwork;
  runs = [mail('a')];
  await load('r');
  followOutcomes(screen.signal);
  void decideHere(groups()[0]!, true);
  await vi.waitFor(() => expect(service.to('approve')).toHaveLength(1));
  // Replaces the reply to reads as well, so that the looks at the runs fail too.
  service.answer = noNetwork;
  const readsIn = async (minutes: number) => {
    const before = service.calls.length;
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
    return service.calls.length - before;
  };
  // Gets past the first minute, in which the looks keep their shortest pause. From then on a pause
  // is a twentieth of the wait: 6 s after two minutes, 36 s after twelve. That makes fewer than 40
  // looks in the next ten minutes, where a steady 3 s would make 200.
  await readsIn(2);
  // Each has two retries.
  expect(await readsIn(10)).toBeLessThan(3 * 40);
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  expect(await readsIn(2)).toBe(0);
  hidden.mockRestore();
  service.answer = () => Response.json({ ok: true, data: { runs: [{ ...mail('a'), pending_approvals: [] }] } });
  // One tick is enough, because the hidden page kept resetting the start of the wait, and the
  // pauses are short again.
  await vi.advanceTimersByTimeAsync(3000);
  expect(decisionsOn('r')).toMatchObject([{ decision: { state: 'sent' } }]);
  screen.abort();
});

test('a mail whose sending failed and that is then refused counts as never sent', async () => {
  answer = ({ approved }) => (approved ? noNetwork() : Response.json({ ok: true, data: {} }));
  runs = [mail('c', '合同')];
  await load('s');
  const isDone = decideFirst(true);
  // The approval counts from the moment it is stored, before its outcome is known. It stops
  // counting once the draft is found still waiting after a minute.
  await vi.waitFor(() => expect(hasSent()).toBe(true));
  expect([await isDone, hasSent()]).toEqual([false, false]);
  expect([await decideFirst(false), hasSent()]).toEqual([true, false]);
});

test.each([
  ['the service reports it', [{ ...mail('e'), pending_approvals: [] }], { code: 'GONE', message: '草稿已过期，没有发送' }],
  ['its run was aborted while the user wrote', [{ ...mail('e'), status: 'aborted', pending_approvals: [] }]],
  ['the reply was lost, and the recording deleted', []],
])('an expired draft isn’t reported as handled, and the user’s own text can still be copied: %s', async (_, now, error?: object) => {
  // The list changes at the moment the approval arrives, so the draft is still there when it is
  // checked before sending.
  answer = () => {
    runs = now;
    return error ? Response.json({ ok: false, error }, { status: 410 }) : noNetwork();
  };
  runs = [mail('e')];
  await load('late');
  editText(groups()[0]!, '我自己写的');
  expect(await decideFirst(true)).toBe(false);
  expect(App._lastApproveError).toMatch(/过期/);
  await load('late');
  expect([groups(), goneDrafts().map(({ decision }) => decision.body), shown.state]).toEqual([[], ['我自己写的'], 'ready']);
});

test('a mail whose reply was lost isn’t reported as sent when it is listed as decided: another device may have refused it', async () => {
  answer = () => {
    runs = runs.map((run) => ({ ...run, pending_approvals: [] }));
    return noNetwork();
  };
  for (const own of [undefined, '我自己写的']) {
    runs = [mail(`j${own}`)];
    await load('r');
    if (own) editText(groups()[0]!, own);
    // The toast names the draft because its recording isn't the open one.
    expect([await decideFirst(true), toast()]).toEqual([false, '「报价」这条已经处理过了']);
    expect(goneDrafts().map(({ decision }) => decision.body)).toEqual(own ? [own] : []);
  }
  const [{ id, decision }] = goneDrafts() as [ReturnType<typeof goneDrafts>[number]];
  // Only the text is dropped. The approval stays stored, so the next draft of the same mail still
  // gets its warning.
  dismissGone(id, decision);
  runs = [mail('k')];
  await load('r');
  expect([goneDrafts(), isSentAsAnother(groups()[0]!)]).toEqual([[], true]);
});

test('a mail that left the list but was never sent is offered again, with the text that the user wrote', async () => {
  const failed = [mail('u')];
  answer = () => {
    runs = runs.map((run) => ({ ...run, pending_approvals: [] }));
    return noNetwork();
  };
  runs = failed;
  await load('r');
  editText(groups()[0]!, '我自己写的');
  expect([await decideFirst(true), groups()]).toEqual([false, []]);
  runs = failed;
  // Past the minute after which an approval whose draft is still listed is taken as never arrived.
  vi.advanceTimersByTime(61_000);
  await load('r');
  expect([groups().map(draftText), goneDrafts(), hasSent()]).toEqual([['我自己写的'], [], false]);
  expect(toast()).toBe('「报价」操作失败：网络异常。');
});

test.each([
  [409, '正在处理'],
  [504, '邮件服务没有回应'],
])('a mail that the service may still be sending can be neither refused nor sent again: HTTP %i', async (status, message) => {
  // Both statuses are treated like a lost reply, not as a no: the decision stays open until the
  // runs show what happened.
  answer = () => Response.json({ ok: false, error: { code: 'BUSY', message } }, { status });
  runs = [mail(`m${status}`)];
  await load('r');
  const decision = decideHere(groups()[0]!, true);
  await vi.waitFor(() => expect(decisionsOn('r')).toMatchObject([{ decision: { state: 'unknown', approved: true } }]));
  await refuseAll('r', groups());
  expect([service.to('approve').length, service.to('approve-bulk')]).toEqual([1, []]);
  // It was not sent: the user reads the service's reason.
  expect([await outcomeOf(decision), App._lastApproveError]).toEqual([false, `操作失败：${message}。`]);
});

test('a draft that is missing in one list comes back with the text that the user has written', async () => {
  runs = [mail('i')];
  await load('r');
  editText(groups()[0]!, '我自己写的');
  runs = [{ ...mail('i'), status: 'running', pending_approvals: [] }];
  await load('r');
  // `goneDrafts` reads stored decisions, so a draft with the user's text has one after leaving the
  // list, even though nobody decided on it.
  expect([groups(), goneDrafts().map(({ decision }) => decision.body)]).toEqual([[], ['我自己写的']]);
  runs = [mail('i')];
  await load('r');
  expect([groups().map(draftText), goneDrafts()]).toEqual([['我自己写的'], []]);
});

test('while a failed read is repeated, no earlier draft is shown: the second tap of a double tap on 重试 would send it', async () => {
  runs = [mail('p')];
  await load('r');
  service.reset(noNetwork);
  void load('r');
  await vi.advanceTimersByTimeAsync(60_000);
  expect([shown.state, groups().length]).toEqual(['failed', 1]);
  void load('r');
  // Checked without awaiting: `load` clears the drafts before its first pause, so no tap can come
  // in between.
  expect([shown.state, groups()]).toEqual(['loading', []]);
});

test('a draft that is being written when the service fails is shown once it is back', async () => {
  // The recent `created_at` matters: a run older than five minutes is taken for dead and no longer
  // followed.
  runs = [{ ...mail('q'), status: 'running', pending_approvals: [], created_at: Date.now() }];
  await load('r');
  service.reset(noNetwork);
  void load('r');
  const screen = new AbortController();
  followOutcomes(screen.signal);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown.state).not.toBe('ready');
  runs = [mail('q')];
  service.reset(() => Response.json({ ok: true, data: { runs } }));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(groups()).toHaveLength(1);
  screen.abort();
});

test('the text that the user wrote can be copied when the service deletes its run and drafts the mail again', async () => {
  runs = [mail('n')];
  await load('r');
  editText(groups()[0]!, '我自己写的');
  runs = [mail('o')];
  await load('r');
  expect([groups().map(draftText), goneDrafts().map(({ decision }) => decision.body)]).toEqual([['附上报价 o'], ['我自己写的']]);
  // Texts of other recordings stay where they are.
  editText(groups()[0]!, '再写一次');
  runs = [];
  await load('other');
  expect(goneDrafts()).toEqual([]);
});

test('of two drafts of one mail, the newer one is offered, however the service writes times', async () => {
  // Comparing the strings would go wrong twice: '10' sorts before '9', and 10:00+08:00 is 02:00Z,
  // an hour before 03:00Z.
  const written = [[9, 10], ['9', '10'], ['2026-08-05T10:00:00+08:00', '2026-08-05T03:00:00Z']];
  for (const [index, [older, newer]] of written.entries()) {
    // New ids in each round, because the time first stored for a draft is kept and would hide the
    // later ones.
    runs = [mail(`older${index}`, '报价', older as number), mail(`newer${index}`, '报价', newer as number)];
    await load('r');
    expect(groups()).toMatchObject([{ run: { id: `newer${index}` } }]);
  }
});

test.each([
  ['', 'r'],
  ['r', ''],
])('after one version of a mail was sent, the other one has a warning: a change in the general chat has no recording', async (one, other) => {
  answer = () => Response.json({ ok: true, data: {} });
  runs = [mail(`p${one}`)];
  await load(one);
  expect(await decideFirst(true)).toBe(true);
  runs = [mail(`q${one}`), mail(`s${one}`, '合同')];
  await load(other);
  // From a recording, the decisions of the general chat are searched too; from the general chat,
  // those of all recordings. Both drafts are older than the approval, but only the first has its
  // subject.
  expect(groups().map(isSentAsAnother)).toEqual([true, false]);
  // The same mail of the next week is another one.
  runs = [mail(`t${one}`, '报价', Date.now() + 1)];
  // This draft is dated after the approval, so the approval no longer counts as another version of
  // it.
  await load('next');
  expect(groups().map(isSentAsAnother)).toEqual([false]);
});
