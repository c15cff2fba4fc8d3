import { fmtTime } from '../core';
import { UNKNOWN } from '../pipeline';

export type ImportState =
  | 'queued'
  | 'uploading'
  | 'waiting_network'
  // States reported by the shell.
  | 'uploaded'
  | 'processing'
  | 'probing'
  | 'normalizing'
  | 'transcribing'
  | 'summarizing'
  | 'done'
  | 'upload_failed'
  | 'transcribe_failed'
  | 'summary_failed';

/** One imported file, from the confirmation until its row is removed. Stored for the life of the tab. */
export interface ImportTask {
  tid: string;
  /** The id of the shell's task; "" when the page uploads the file. */
  nativeId: string;
  native: boolean;
  name: string;
  size: number;
  fmt: string;
  /** Seconds; 0 when unknown. */
  dur: number;
  state: ImportState;
  pct: number;
  recId: string | null;
  /** The upload key: the service answers a second upload under it with the record of the first. */
  clientRef: string;
  /** The only account that gets the upload; absent for a guest. */
  owner?: string;
  err: string;
  retryable: boolean;
  /** The number of refused uploads. */
  retries?: number;
  /** The time of the next automatic upload, in ms since the epoch; 0 for none. */
  nextRetryAt?: number;
  errorCategory: string;
  sourceKind: string;
  /** The time when the shell copied the file, in ms since the epoch. */
  createdAt?: number;
  language: string;
  generateSummary: boolean;
}

export type ImportUserState = 'uploading' | 'waiting_network' | 'processing' | 'done' | 'failed';

/** What an import's row shows. */
export interface ImportTaskView extends Pick<ImportTask, 'tid' | 'name' | 'pct' | 'err' | 'retryable' | 'sourceKind' | 'createdAt'> {
  /** The task's own state; `userState` is the one to show. */
  state: string;
  userState: ImportUserState;
  recId: string;
  /** The upload has failed, and is repeated automatically. */
  isPlanned?: boolean;
  /** The owner is unknown: the user has to confirm the upload. */
  isOwnerless?: boolean;
}

export const ERRORS = {
  fileGone: '文件已失效，请重新选择',
  noAudio: '没有识别到有效音轨，来源文件不会被修改',
  noSpeech: '这段录音里没有说话声',
  noContent: '这段录音没能整理出内容',
  transcript: '转写失败',
  transcriptNetwork: '转写失败（网络错误）',
  minutes: '纪要还没整理好',
  late: '处理超时',
} as const;

/** The state to show to the user. */
export function projectUserState({ state = 'queued' }: { state?: string }): ImportUserState {
  if (state.endsWith('_failed') || state === 'failed') return 'failed';
  if (state === 'done' || state === 'waiting_network') return state;
  return ['queued', 'staged', 'uploading'].includes(state) ? 'uploading' : 'processing';
}

/** Tells texts for the user from technical messages such as "HTTP 502". */
export const isChinese = (text: string) => /[\u4e00-\u9fa5]/.test(text);

export const viewOf = (task: ImportTask): ImportTaskView => ({
  ...task,
  userState: projectUserState(task),
  err: isChinese(task.err) ? task.err : '',
  recId: task.recId ?? '',
  isPlanned: task.state === 'upload_failed' && !!task.nextRetryAt,
  isOwnerless: task.owner === UNKNOWN,
});

export function extensionOf(name: string): string {
  return /\.([a-z0-9]+)$/i.exec(name)?.[1]?.toLowerCase() ?? '';
}

/** The file's name, when it looks like a title; else a general title with the time. */
export function titleOf(name: string, now = new Date()): string {
  const stem = name.replace(/\.[a-z0-9]{1,5}$/i, '').trim();
  const letters = stem.match(/[\u4e00-\u9fa5a-z]/gi)?.length ?? 0;
  if (stem.length <= 24 && letters >= 2 && !/\d{6}/.test(stem)) return stem;
  return `导入的录音 · 今天 ${fmtTime(now)}`;
}
