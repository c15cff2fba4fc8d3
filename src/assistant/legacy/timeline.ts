import { html, nothing, type TemplateResult } from 'lit-html';
import { iconInText } from '../../core';
import '../../core/ui/desk.css';
import type { AgentRunSnapshot } from '../../net/event-stream';
import type { Approval, RiskLevel } from '../../core/drafts/draft';
import type { RunProgress, Step } from '../../core/answers/progress';
import { levelOf } from './levels';
import { openStep } from './step-sheet';
import { argumentsInShort, markOf } from './step-says';
import './timeline.css';

// What a run has done, step by step: as its stream tells it, or as the service has put it on record.

/** One entry of the service's record of a run. */
export type Turn =
  | { type: 'assistant_message'; text?: string; tool_calls?: { id: string; name: string; arguments?: string }[] }
  | { type: 'tool_result'; tool_call_id: string; risk?: RiskLevel; result?: { output?: string; artifact_path?: string }; pending_approval?: boolean };

export interface RecordedRun extends AgentRunSnapshot {
  pending_approvals?: Approval[];
  role?: string;
  iteration?: number;
  turns?: Turn[];
  usage?: { tokens_in?: number; tokens_out?: number };
}

export type Moment = { asked: string } | { said: string } | { failed: string } | { step: Step };

const FOLLOW_UP = '__USER_FOLLOWUP__:';

export function momentsOf(run: RunProgress): Moment[] {
  const { turns = [], pending_approvals = [] } = (run.snapshot ?? {}) as RecordedRun;
  const waiting = pending_approvals.map((approval) => approval.id);
  if (turns.length) return turns.flatMap((turn, place) => recorded(turn, turns.slice(place), waiting));
  const said = run.text.trim() ? [{ said: run.text }] : [];
  return [...run.steps.map((step) => ({ step })), ...said, ...run.warnings.map((failed) => ({ failed }))];
}

/** `waiting`: the ids of the approvals that the user hasn't given or refused yet. */
function recorded(turn: Turn, later: Turn[], waiting: string[]): Moment[] {
  if (turn.type !== 'assistant_message') return [];
  const { text = '', tool_calls = [] } = turn;
  if (text.startsWith(FOLLOW_UP)) return [{ asked: text.slice(FOLLOW_UP.length) }];
  if (tool_calls.length === 0) return text.trim() ? [{ said: text }] : [];
  return tool_calls.map(({ id, name, arguments: args }) => {
    const found = later.find((other) => other.type === 'tool_result' && other.tool_call_id === id);
    const { risk = 'L0', result, pending_approval = false } = found?.type === 'tool_result' ? found : {};
    return { step: { id, name, args, risk, output: found && (result?.output ?? ''), path: result?.artifact_path, isPending: pending_approval && waiting.includes(`appr_${id}`) } };
  });
}

export function stepCounts(run: RunProgress): { all: number; made: number; pending: number } {
  const steps = momentsOf(run).flatMap((moment) => ('step' in moment ? moment.step : []));
  return { all: steps.length, made: steps.filter(({ path }) => path).length, pending: steps.filter(({ isPending }) => isPending).length };
}

/** What the run is at while there is nothing else to show. */
function phaseOf({ id, iteration }: RunProgress): string {
  if (iteration !== undefined) return `第 ${iteration + 1} 轮推理…`;
  return id ? '已建立 · 调用大模型…' : '连接中…';
}

/** `recordId`: the recording whose approvals the steps wait for. */
export function timeline(run: RunProgress, { isRunning, recordId }: { isRunning: boolean; recordId?: string }): TemplateResult {
  const moments = momentsOf(run);
  if (moments.length === 0) return html`<p class="state">${isRunning ? phaseOf(run) : 'AI 还没产生输出'}</p>`;
  return html`<ol class="desk-rows run-timeline">${moments.map((moment) => {
    if ('step' in moment) return stepRow(moment.step, recordId);
    if ('failed' in moment) return wordsRow(html`${iconInText('warning')} 出错`, moment.failed);
    return 'asked' in moment ? wordsRow('你的追问', moment.asked) : wordsRow('总结', moment.said);
  })}</ol>`;
}

const wordsRow = (title: TemplateResult | string, text: string) =>
  html`<li class="desk-row"><div class="body"><b>${title}</b><p class="said">${text}</p></div></li>`;

function stepRow(step: Step, recordId?: string): TemplateResult {
  const { name, risk, args, output } = step;
  const { label, tone } = levelOf(risk);
  const called = argumentsInShort(args);
  return html`<li>
    <button type="button" class="desk-row" ?disabled=${output === undefined} @click=${() => openStep(step, recordId)}>
      <span class="body">
        <span class="t">${name} <span class="chip ${tone}">${label}</span></span>
        ${called ? html`<span class="d">${called}</span>` : nothing}
        <span class="d">${output || (output === undefined ? '运行中…' : '—')}</span>
      </span>
      <span class="chip ${step.isPending ? 'warn' : ''}">${markOf(step)}</span>
    </button>
  </li>`;
}
