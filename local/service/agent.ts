import type { Recording } from '../../src/core/records/recording';
import type { Approval } from '../../src/core/drafts/draft';
import type { AgentRun, RunSummary } from '../../src/assistant/runs/agent-run';
import type { Turn } from '../../src/assistant/legacy/timeline';
import type { StreamEvent, StreamEvents } from '../../src/net/event-stream';
import { newId, shelf, type Account } from './store';

// Imitates the assistant without a model. Keywords in the prompt choose the tools, which run in the order of the real agent:
// search the recordings, write notes, and prepare drafts, which then wait for the user's approval.

export interface Document {
  path: string;
  kind: string;
  content: string;
  mtime: number;
}

/** A message that was sent after its approval. */
export interface SentMessage {
  approvalId: string;
  to: string;
  subject: string;
  body: string;
}

interface StoredRun extends AgentRun {
  created_at: number;
  tool_calls: number;
  documents: string[];
  turns?: Turn[];
  decided: { [approvalId: string]: boolean };
}

interface Work {
  runs: StoredRun[];
  documents: Document[];
  sent: SentMessage[];
  projects: { name: string; owner?: string; confirmed_at: number }[];
  events: { title: string; when: string; with_who: string[]; duration_min: number }[];
  /** The answers by the idempotency key of their request: a repeated request gets the first answer. */
  answers: { [key: string]: StreamEvent[] };
}

export const workOf = (account: Account) =>
  shelf<Work>(account, 'agent', () => ({ runs: [], documents: [], sent: [], projects: [], events: [], answers: {} }));

const event = <Name extends keyof StreamEvents>(name: Name, data: StreamEvents[Name]) => ({ name, data }) as StreamEvent;

/** Carries out a request, and returns its steps as events. All results are stored before the first event is sent. */
export function carryOut(account: Account, request: { prompt: string; record?: Recording; role?: string }): StreamEvent[] {
  const { prompt, role = 'founder' } = request;
  const record = request.record ?? account.records.at(-1)?.final;
  const work = workOf(account);
  const turns: Turn[] = [];
  const run: StoredRun = {
    id: newId(),
    record_id: record?.id,
    record_title: record?.title,
    role,
    status: 'done',
    created_at: Date.now(),
    updated_at: Date.now(),
    pending_approvals: [],
    tool_calls: 0,
    documents: [],
    turns,
    decided: {},
  };
  const steps: StreamEvent[] = [event('run_created', { id: run.id, role }), event('turn_start', { iteration: 0 })];
  const call = (name: string, result: Omit<StreamEvents['tool_result'], 'id' | 'name'>, args: object = {}) => {
    const id = `${run.id}-${++run.tool_calls}`;
    steps.push(
      event('tool_call', { id, name, args_preview: JSON.stringify(args) }),
      event('tool_running', { id, name }),
      event('tool_result', { id, name, ...result }),
    );
    const { risk, output, artifact_path, pending } = result;
    turns.push(
      { type: 'assistant_message', tool_calls: [{ id, name, arguments: JSON.stringify(args) }] },
      { type: 'tool_result', tool_call_id: id, risk, result: { output, artifact_path }, pending_approval: pending },
    );
    return id;
  };

  if (record) {
    const source = { id: record.id, title: record.title, score: 0.9, available: true, accessible: true };
    call('search_memory', { risk: 'L0', output: '找到 1 条录音', sources: [source] });
  }
  if (/总结|整理|笔记/.test(prompt)) {
    const title = record?.title ?? '近期总结';
    const path = `notes/${Date.now()}__纪要__${title.replaceAll('/', '／')}__${run.id.slice(0, 6)}.md`;
    const content = `# ${title}\n\n${record?.summary ?? '还没有录音。'}\n`;
    work.documents.unshift({ path, kind: 'notes', content, mtime: Date.now() });
    run.documents.push(path);
    call('write_note', { risk: 'L0', output: '已保存', artifact_path: path });
  }
  if (/起草|邮件|对外/.test(prompt) && record) {
    for (const draft of draftsFor(record)) {
      const id = call(draft.tool_name, { risk: draft.risk, output: '草稿已备好', pending: true }, draft.args);
      run.pending_approvals!.push({ ...draft, id: `appr_${id}` });
    }
    run.status = 'awaiting_approval';
  }

  const text = run.status === 'awaiting_approval'
    ? '草稿已经备好，请到「待确认」查看。'
    : `这是本地服务的示例回答。你问的是：“${prompt}”。${record?.summary ?? ''}`;
  run.final_message = text;
  turns.push({ type: 'assistant_message', text });
  steps.push(...(text.match(/.{1,6}/gsu) ?? []).map((delta) => event('text_delta', { delta })));
  steps.push(
    event('final_message', { text }),
    event('status', { status: run.status! }),
    event('run', run),
    event('done', { status: run.status }),
  );
  work.runs.unshift(run);
  return steps;
}

/** Adds the user's next instruction to a finished run. */
export function continueRun(account: Account, runId: string, instruction: string): AgentRun | undefined {
  const run = workOf(account).runs.find(({ id }) => id === runId);
  run?.turns?.push(
    { type: 'assistant_message', text: `__USER_FOLLOWUP__:${instruction}` },
    { type: 'assistant_message', text: `这是本地服务的示例回答：“${instruction}”。` },
  );
  return run;
}

/** One draft for each todo with an external effect, or one about the whole recording. */
function draftsFor({ title = '录音', summary = '', todos = [], people = [] }: Recording): Omit<Approval, 'id'>[] {
  const outside = todos.filter((todo) => typeof todo !== 'string' && todo.risk_level === 'L2');
  const subjects = outside.length ? outside.map((todo) => (typeof todo === 'string' ? todo : (todo.title ?? ''))) : [title];
  return subjects.map((subject) => {
    const to = people[0] ?? '客户';
    const body = `${to}，你好：\n\n${summary || subject}\n\n此致`;
    const preview = { details: { to, subject, preview: body } };
    return { tool_name: 'draft_external_email', risk: 'L2', args: { to, subject, body }, preview };
  });
}

export type DecisionResult = 'unknown' | 'decided-otherwise' | { sent_artifact?: string };

/** Applies the user's decision about a draft, once. Repeating the same decision changes nothing. */
export function decide(
  account: Account,
  runId: string,
  approvalId: string,
  approved: boolean,
  editedBody?: string,
): DecisionResult {
  const work = workOf(account);
  const run = work.runs.find(({ id }) => id === runId);
  const earlier = run?.decided[approvalId];
  if (earlier !== undefined) return earlier === approved ? {} : 'decided-otherwise';
  const approval = run?.pending_approvals?.find(({ id }) => id === approvalId);
  if (!run || !approval) return 'unknown';
  run.pending_approvals = run.pending_approvals!.filter((other) => other !== approval);
  run.decided[approvalId] = approved;
  run.updated_at = Date.now();
  if (run.pending_approvals.length === 0) run.status = 'done';
  if (!approved) return {};
  const sent_artifact = carryOutApproved(work, approval, editedBody);
  run.artifacts = [...(run.artifacts ?? []), { tool_name: approval.tool_name, sent: true }];
  return { sent_artifact };
}

function carryOutApproved(work: Work, { id, tool_name, args = {}, preview }: Approval, editedBody?: string): string | undefined {
  const { to = '', with_who = '', subject = '', name = '', owner, preview: drafted = '' } = preview?.details ?? {};
  if (tool_name === 'create_project') {
    work.projects.unshift({ name, owner, confirmed_at: Date.now() });
    return undefined;
  }
  if (tool_name === 'schedule_external_meeting') {
    work.events.unshift({ title: subject, when: String(args.when ?? ''), with_who: [with_who || to], duration_min: 30 });
  }
  const body = editedBody ?? drafted;
  work.sent.push({ approvalId: id, to: to || with_who, subject, body });
  const isMessage = tool_name === 'draft_im_message';
  const title = (subject || to).replaceAll('/', '／');
  const path = `sent/${Date.now()}__${isMessage ? '消息' : '邮件'}__${title}__${work.sent.length}.txt`;
  work.documents.unshift({ path, kind: isMessage ? 'sent_im' : 'sent_email', content: body, mtime: Date.now() });
  return path;
}

export function summaryOf({ documents, pending_approvals, ...run }: StoredRun): RunSummary {
  const { record_id, record_title, role, status, tool_calls, created_at, final_message } = run;
  const counts = { artifacts: documents.length, pending: pending_approvals?.length ?? 0 };
  return { record_id, record_title, role, status, tool_calls, ...counts, created_at, final_message };
}
