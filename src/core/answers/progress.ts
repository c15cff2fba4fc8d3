import { listOf } from '../../net';
import type { AgentRunSnapshot, StreamEvent, StreamEvents } from '../../net/event-stream';
import { eachOnce } from '../lists/each-once';

// What a run has shown of itself so far, folded from the events of its stream.

export interface Step {
  id: string;
  name: string;
  risk: 'L0' | 'L1' | 'L2';
  /** What it was called with, as JSON. */
  args?: string;
  output?: string;
  /** It is only prepared, and waits for the user's word. */
  isPending?: boolean;
  /** The document that it wrote. */
  path?: string;
}

export type Source = NonNullable<StreamEvents['tool_result']['sources']>[number];

export interface RunProgress {
  id?: string;
  /** Counts the turns, from 0. */
  iteration?: number;
  text: string;
  /** The text is of an earlier turn: it stays on screen until the new turn says something. */
  isOldText: boolean;
  /** True once the text is the final answer. */
  isFinal: boolean;
  /** The service's complaints, some without a word; the run went on. */
  warnings: string[];
  steps: Step[];
  /** As often as they were cited. */
  sources: Source[];
  status?: string;
  snapshot?: AgentRunSnapshot;
}

export const nothingYet: RunProgress = { text: '', isOldText: false, isFinal: false, warnings: [], steps: [], sources: [] };

export function fold(run: RunProgress, { name, data }: StreamEvent): RunProgress {
  if (!data) return run;
  switch (name) {
    case 'run_created':
      return { ...run, id: data.id };
    case 'turn_start':
      return { ...run, isOldText: true, iteration: data.iteration };
    case 'text_delta':
      return { ...run, text: (run.isOldText ? '' : run.text) + (data.delta ?? ''), isOldText: false };
    case 'final_message':
      return { ...run, text: data.text ?? '', isOldText: false, isFinal: true, warnings: [] };
    case 'tool_call':
      // Told twice, it is the same step.
      if (data.id && run.steps.some(({ id }) => id === data.id)) return run;
      return { ...run, steps: [...run.steps, { id: data.id, name: data.name ?? '', risk: 'L0', args: data.args_preview }] };
    case 'tool_result':
      return { ...run, steps: run.steps.map((step) => (step.id === data.id ? finished(step, data) : step)), sources: [...run.sources, ...listOf(data.sources).filter(({ id, title }) => id || title)] };
    case 'status':
    case 'done':
      // When all work is done, what it has prepared waits for the user all the same.
      if (name === 'done' && data.status === 'done' && awaitsApproval(run)) return run;
      return data.status ? { ...run, status: data.status, snapshot: run.snapshot && { ...run.snapshot, status: data.status } } : run;
    case 'run':
      return { ...run, snapshot: data.run ?? data };
    case 'error':
      return { ...run, warnings: [...run.warnings, data.message || ''] };
    default:
      return run;
  }
}

function finished(step: Step, { risk = 'L0', output = '', artifact_path, pending: isPending }: StreamEvents['tool_result']): Step {
  return { ...step, risk, output, path: artifact_path || step.path, isPending };
}

export const statusOf = ({ status, snapshot }: RunProgress) => snapshot?.status ?? status;

/** It has prepared something that waits for the user's word. */
export const awaitsApproval = (run: RunProgress) => statusOf(run) === 'awaiting_approval' || Boolean(run.snapshot?.pending_approvals?.length);

export const citedIn = ({ sources }: RunProgress): Source[] => eachOnce(sources, ({ id, title }) => JSON.stringify([id, title]));

/** Everything that a run says, as Markdown. */
export const saidBy = ({ text, warnings }: RunProgress) => [text, ...warnings.map((message) => `⚠️ ${message || '服务暂时不可用，请重试'}`)].filter(Boolean).join('\n\n');

const isCut = (run: RunProgress) => ['aborted', 'error'].includes(statusOf(run) ?? '');

/** Where no text is called final, the last one is the answer once its stream has ended by itself. */
export const withLastWord = (run: RunProgress): RunProgress => (run.text && !run.isOldText && !isCut(run) ? { ...run, isFinal: true } : run);

/** The run once its stream has ended; undefined when it broke off before there was an answer. */
export function conclude(run: RunProgress): RunProgress | undefined {
  const { snapshot, isOldText } = run;
  const last = snapshot?.final_message?.trim() ? snapshot.final_message : '';
  const text = (isOldText ? '' : run.text) || '';
  if (!run.isFinal && last) return { ...run, text: last, isOldText: false, isFinal: true };
  if (!run.isFinal && statusOf(run) !== 'awaiting_approval') return undefined;
  if (saidBy({ ...run, text }).trim()) return { ...run, text, isOldText: false };
  return { ...run, isOldText: false, ...(last ? { text: last } : silence(run)) };
}

/** Why a finished run has said nothing. */
function silence(run: RunProgress): Pick<RunProgress, 'text' | 'warnings'> {
  if (awaitsApproval(run)) return { text: '我已起草了需要你确认的操作，请到「待确认」查看并批准。', warnings: [] };
  return { text: '', warnings: [isCut(run) ? '这次处理被中断了（负载偏高或耗时过长），请重试，或把问题说得更具体一些。' : '没有收到回复，请重试。'] };
}
