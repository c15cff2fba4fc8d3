import { listOf } from '../../net';
import type { AgentRunSnapshot, StreamEvent, StreamEvents } from '../../net/event-stream';
import { eachOnce } from '../lists/each-once';

// The state of a run, folded from the events of its stream.

export interface Step {
  id: string;
  name: string;
  risk: 'L0' | 'L1' | 'L2';
  /** Arguments as JSON. */
  args?: string;
  output?: string;
  /** The action is only drafted, and waits for the user's decision. */
  isPending?: boolean;
  /** The document that the step has written. */
  path?: string;
}

export type Source = NonNullable<StreamEvents['tool_result']['sources']>[number];

export interface RunProgress {
  id?: string;
  /** Number of the turn, from 0. */
  iteration?: number;
  text: string;
  /** The text is of the previous turn: it stays on screen until the new turn has text. */
  isOldText: boolean;
  /** The text is the final answer. */
  isFinal: boolean;
  /** Messages of errors that didn't end the run; some are empty. */
  warnings: string[];
  steps: Step[];
  /** With repetitions. */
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
      // A service that cuts a run off may end it so. The text so far stays.
      if (!data.text?.trim() && run.text && !run.isOldText) return run;
      return { ...run, text: data.text ?? '', isOldText: false, isFinal: true, warnings: [] };
    case 'tool_call':
      // The service may repeat the event.
      if (data.id && run.steps.some(({ id }) => id === data.id)) return run;
      return { ...run, steps: [...run.steps, { id: data.id, name: data.name ?? '', risk: 'L0', args: data.args_preview }] };
    case 'tool_result':
      return {
        ...run,
        steps: run.steps.map((step) => (step.id === data.id ? finished(step, data) : step)),
        sources: [...run.sources, ...listOf(data.sources).filter(({ id, title }) => id || title)],
      };
    case 'status':
    case 'done':
      // A run whose work is done still waits for the decisions on its drafts.
      if (name === 'done' && !isCut(data.status) && awaitsApproval(run)) return run;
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

/** Whether the service lists a draft of the run that waits for approval. */
export const awaitsApproval = (run: RunProgress) =>
  statusOf(run) === 'awaiting_approval' || Boolean(run.snapshot?.pending_approvals?.length);

export const citedIn = ({ sources }: RunProgress): Source[] => eachOnce(sources, ({ id, title }) => JSON.stringify([id, title]));

/** The text and the warnings of a run, as Markdown. */
export const saidBy = ({ text, warnings }: RunProgress) =>
  [text, ...warnings.map((message) => `⚠️ ${message || '服务暂时不可用，请重试'}`)].filter(Boolean).join('\n\n');

const isCut = (status = '') => ['aborted', 'error'].includes(status);

/** For streams without a final message: the last text is the answer, unless the run was cut off. */
export const withLastTextFinal = (run: RunProgress): RunProgress =>
  run.text && !run.isOldText && !isCut(statusOf(run)) ? { ...run, isFinal: true } : run;

/** The run after the end of its stream; undefined when the stream broke off before there was an answer. */
export function conclude(run: RunProgress): RunProgress | undefined {
  const { snapshot, isOldText } = run;
  const last = snapshot?.final_message?.trim() ? snapshot.final_message : '';
  const text = isOldText ? '' : run.text;
  if (!run.isFinal && last) return { ...run, text: last, isOldText: false, isFinal: true };
  if (!run.isFinal && statusOf(run) !== 'awaiting_approval') return undefined;
  if (saidBy({ ...run, text }).trim()) return { ...run, text, isOldText: false };
  return { ...run, isOldText: false, ...(last ? { text: last } : silence(run)) };
}

/** Stands in for the text of a finished run that has none. */
function silence(run: RunProgress): Pick<RunProgress, 'text' | 'warnings'> {
  if (awaitsApproval(run)) return { text: '我已起草了需要你确认的操作，请到「待确认」查看并批准。', warnings: [] };
  const problem = isCut(statusOf(run)) ? '这次处理被中断了（负载偏高或耗时过长），请重试，或把问题说得更具体一些。' : '没有收到回复，请重试。';
  return { text: '', warnings: [problem] };
}
