/*
 * Turns a run into a list of entries and draws them as rows. entriesOf is the common source: the
 * timeline draws its entries and stepCounts counts them, so the figures agree with the rows.
 * Recorded turns take precedence over the streamed steps and texts. A click on a finished step
 * opens its sheet.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { iconInText } from '../../core';
import '../../core/ui/desk.css';
import type { AgentRunSnapshot } from '../../net/event-stream';
import type { Approval, RiskLevel } from '../../core/drafts/draft';
import type { RunProgress, Step } from '../../core/answers/progress';
import { levelOf } from './levels';
import { openStep } from './step-sheet';
import { argumentsInShort, markOf } from './step-texts';
import './timeline.css';

// The steps and texts of a run, from its stream or from the service's record.

/** One entry of the service's record of a run. */
export type Turn =
  | { type: 'assistant_message'; text?: string; tool_calls?: { id: string; name: string; arguments?: string }[] }
  | {
      type: 'tool_result';
      tool_call_id: string;
      risk?: RiskLevel;
      result?: { output?: string; artifact_path?: string };
      pending_approval?: boolean;
    };

/**
 * The snapshot is cast to this type without a check, so its fields are optional and readers supply
 * defaults.
 */
export interface RecordedRun extends AgentRunSnapshot {
  pending_approvals?: Approval[];
  role?: string;
  iteration?: number;
  turns?: Turn[];
  usage?: { tokens_in?: number; tokens_out?: number };
}

export type TimelineEntry = { asked: string } | { said: string } | { failed: string } | { step: Step };

const FOLLOW_UP = '__USER_FOLLOWUP__:';

export function entriesOf(run: RunProgress): TimelineEntry[] {
  const { turns = [], pending_approvals = [] } = (run.snapshot ?? {}) as RecordedRun;
  const waiting = pending_approvals.map((approval) => approval.id);
  // Each turn gets only the turns from its own place on, so a call is never matched with an
  // earlier result.
  if (turns.length) return turns.flatMap((turn, place) => recorded(turn, turns.slice(place), waiting));
  const said = run.text.trim() ? [{ said: run.text }] : [];
  // Without turns, the order is fixed: steps, then the text, then the warnings, whatever order
  // they came in.
  return [...run.steps.map((step) => ({ step })), ...said, ...run.warnings.map((failed) => ({ failed }))];
}

/** `waiting`: ids of the drafts without a decision. */
function recorded(turn: Turn, later: Turn[], waiting: string[]): TimelineEntry[] {
  // Results make no entry of their own; they are read through the call they answer.
  if (turn.type !== 'assistant_message') return [];
  const { text = '', tool_calls = [] } = turn;
  if (text.startsWith(FOLLOW_UP)) return [{ asked: text.slice(FOLLOW_UP.length) }];
  // Text beside tool calls isn't shown, only the calls are.
  if (tool_calls.length === 0) return text.trim() ? [{ said: text }] : [];
  return tool_calls.map(({ id, name, arguments: args }) => {
    const found = later.find((other) => other.type === 'tool_result' && other.tool_call_id === id);
    // The second check of the type is for the compiler, which doesn't narrow what find returns
    // here.
    const { risk = 'L0', result, pending_approval = false } = found?.type === 'tool_result' ? found : {};
    // The turn keeps its mark after a decision, so the draft must also still be among the waiting
    // ones.
    const isPending = pending_approval && waiting.includes(`appr_${id}`);
    // Without a result, output stays undefined, which marks a running step. A result without
    // output gives '', a finished step.
    return { step: { id, name, args, risk, output: found && (result?.output ?? ''), path: result?.artifact_path, isPending } };
  });
}

export function stepCounts(run: RunProgress): { all: number; made: number; pending: number } {
  const steps = entriesOf(run).flatMap((entry) => ('step' in entry ? entry.step : []));
  // A step can count twice: with a path and an open draft it is both made and pending.
  return { all: steps.length, made: steps.filter(({ path }) => path).length, pending: steps.filter(({ isPending }) => isPending).length };
}

/** The phase of a run without any entries. */
function phaseOf({ id, iteration }: RunProgress): string {
  // Rounds count from 0 here, so iteration 0 is shown as round 1.
  if (iteration !== undefined) return `第 ${iteration + 1} 轮推理…`;
  return id ? '已建立 · 调用大模型…' : '连接中…';
}

/** `recordId`: the recording that the drafts of the steps belong to. */
export function timeline(run: RunProgress, { isRunning, recordId }: { isRunning: boolean; recordId?: string }): TemplateResult {
  const entries = entriesOf(run);
  if (entries.length === 0) return html`<p class="state">${isRunning ? phaseOf(run) : 'AI 还没产生输出'}</p>`;
  return html`<ol class="desk-rows run-timeline">${entries.map((entry) => {
    if ('step' in entry) return stepRow(entry.step, recordId);
    if ('failed' in entry) return textRow(html`${iconInText('warning')} 出错`, entry.failed);
    return 'asked' in entry ? textRow('你的追问', entry.asked) : textRow('总结', entry.said);
  })}</ol>`;
}

const textRow = (title: TemplateResult | string, text: string) =>
  html`<li class="desk-row"><div class="body"><b>${title}</b><p class="said">${text}</p></div></li>`;

function stepRow(step: Step, recordId?: string): TemplateResult {
  const { name, risk, args, output } = step;
  const { label, tone } = levelOf(risk);
  const called = argumentsInShort(args);
  // The row can be opened once a result exists, even an empty one, which is shown as a dash.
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
