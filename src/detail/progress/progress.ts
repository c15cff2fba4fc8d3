import { App, hasMinutes, navigateTo, on, publish, recordings, toast, type Recording } from '../../core';
import { hasFinalMinutes, pending, transcribeAgain, type PendingEvent } from '../../pipeline';
import { player } from '../player';
import { isShown, repaint, shown } from '../shown';
import { failureOf, type FailureReason } from './texts';

// Progress of a recording whose minutes are being made, shown in place of its details. One at a time. Leaving the view
// ends the display; the work continues.

export interface ProgressOptions {
  recId?: string;
  kind?: 'rec' | 'import';
  title?: string;
  dur?: number;
  /** Status part of the subtitle. */
  sub?: string;
  steps?: readonly string[];
  /** Name and size of an imported file. */
  source?: string;
  /** A line of reassurance above the steps. */
  safe?: string;
  /** Replaces the countdown. */
  eta?: string;
  onRetry?: () => unknown;
}

export interface Progress extends ProgressOptions {
  recId: string;
  dur: number;
  draft: string;
  step: number;
  note: string;
  pct: number | null;
  failure: { reason: FailureReason; text: string } | null;
  retry: 'offered' | 'running' | 'refused';
  /** The minutes are ready and the record is being opened. */
  arrived: boolean;
  /** The start of the service's work, from which the countdown runs. */
  since: number;
  /** True if the audio can be played, from this device or from the service. */
  hasSound: boolean;
  scope: AbortController;
}

let progress: Progress | null = null;

export const shownProgress = () => progress;

/** A stand-in for the recording, for the player. */
export function playableOf({ recId, title, dur, hasSound }: Progress): Recording {
  return { id: recId, title, duration_sec: dur, ...(hasSound && { metadata: { audio_path: 'sound' } }) };
}

function begin(options: ProgressOptions): void {
  close();
  const recId = options.recId ?? '';
  const scope = new AbortController();
  const { signal } = scope;
  progress = {
    ...options,
    recId,
    dur: options.dur || 0,
    draft: pending.draft(recId),
    step: 0,
    note: '',
    pct: null,
    failure: null,
    retry: 'offered',
    arrived: false,
    since: pending.get(recId)?.startedAt ?? Date.now(),
    hasSound: false,
    scope,
  };
  on('view-entered', ({ view }) => view !== 'summary' && close(), signal);
  on('record-changed', followOpenRecord, signal);
  on('pending-changed', followQueue, signal);
  const clock = setInterval(repaint, 1000);
  signal.addEventListener('abort', () => clearInterval(clock));
}

function start(options: ProgressOptions = {}): void {
  begin(options);
  shown.tab = 'summary';
  navigateTo('summary');
}

/** Shows the progress of the recording that the user has just opened from a list, or gone back to (`again`). */
export function takeUpOpened(again?: string): void {
  const opened = pending.takeOpened(again);
  if (!opened) return;
  const { recId, kind, title, durationSec, localAudio } = opened.entry;
  begin({ kind, recId, title, dur: durationSec });
  if (!again) shown.tab = 'summary';
  const giveWay = () => isReadable(recordings.get(recId), again !== undefined) && close();
  on('record-changed', giveWay, progress!.scope.signal);
  giveWay();
  if (localAudio) attachAudio(localAudio.url, localAudio.dur || durationSec);
  else offerStoredSound(App.activeRecord);
  followQueue(opened.reached);
}

/**
 * Minutes end the display, though further steps may take long. A draft of them does so only for a user who has come back, and never
 * before the transcript: only this display has the captions.
 */
const isReadable = (record: Recording | undefined, isBack: boolean) =>
  record?.transcript && (isBack ? hasMinutes(record) : hasFinalMinutes(record));

/** Ends the display of progress; the record's own details appear. */
function close(): void {
  if (!progress) return;
  const { scope, recId } = progress;
  progress = null;
  scope.abort();
  player.dropLocalAudio(recId);
  repaint();
}

function followOpenRecord(record: Recording | null): void {
  if (!progress?.recId) return;
  if (App.activeId !== progress.recId) close();
  else offerStoredSound(record);
}

/** After a restart only the service has the audio. */
function offerStoredSound(record: Recording | null): void {
  if (!progress || progress.hasSound || record?.id !== progress.recId || !record.metadata?.audio_path) return;
  change({ hasSound: true, dur: record.duration_sec || progress.dur });
}

function followQueue({ recId, state, remainText, pct, data, expired }: PendingEvent): void {
  if (!progress?.recId) return;
  if (expired && pending.get(progress.recId)?.expiredAt) return fail('service_failed');
  if (recId !== progress.recId) return;
  if (state === 'gone') {
    // An entry that disappears before its work has ended was deleted.
    if (progress.failure || progress.arrived) return;
    // Undefined when it was deleted here, or when `open-record` has found it missing and said so.
    if (recordings.get(recId)) toast('没有找到');
    abort();
  } else if (remainText === undefined) {
    // The event only announces a readable draft, which isn't shown here.
  } else if (state === 'transcribing') step(2, `生成转写 · ${remainText}`, pct);
  else if (state === 'summarizing') step(3, `整理纪要 · ${remainText}`, pct);
  else if (state === 'done' && data) void done(recId);
  else if (state === 'tr_failed') fail(data?.metadata?.asr_failure_reason);
}

function change(now: Partial<Progress>): void {
  if (!progress) return;
  Object.assign(progress, now);
  repaint();
}

/** Advances to a step; steps never go back. */
function step(index: number, note = '', pct?: number): void {
  if (progress) change({ step: Math.max(progress.step, Math.min(3, index)), note, pct: percent(pct), failure: null });
}

function moved(note?: string, pct?: number, sub?: string): void {
  if (progress) change({ note: note || progress.note, pct: percent(pct) ?? progress.pct, sub: sub || progress.sub });
}

const percent = (value?: number) => (value !== undefined && value >= 0 ? Math.min(100, value) : null);

function attachAudio(url: string, seconds?: number): void {
  if (!progress || !url) return;
  player.useLocalAudio(progress.recId, url);
  change({ hasSound: true, dur: seconds || progress.dur });
}

/** Replaces the progress with the finished record. */
async function done(recId?: string): Promise<void> {
  const finished = progress;
  if (finished) finished.arrived = true;
  const isOpen = () => !recId || isShown(recId);
  // Scripts outside the bundle may show progress without a recording.
  if (!isOpen()) await App.setActive(recId!);
  if (progress !== finished) return;
  shown.tab = 'summary';
  // If opening failed, the view would show another recording's minutes.
  if (isOpen()) close();
  else abort();
}

function fail(reason?: string, text = ''): void {
  change({ failure: { reason: failureOf(reason), text }, retry: 'offered' });
}

function abort(): void {
  if (!progress) return;
  close();
  navigateTo('rec');
}

export async function retryProcessing(): Promise<void> {
  const retried = progress;
  if (!retried) return;
  if (!retried.recId && !retried.onRetry) return toast('已录内容在后台重传中，完成后消息中心通知');
  change({ retry: 'running' });
  try {
    if (retried.onRetry) await retried.onRetry();
    else await makeAgain(retried);
  } catch {
    retried.retry = retried.onRetry ? 'offered' : 'refused';
  }
  repaint();
}

async function makeAgain(retried: Progress): Promise<void> {
  const { recId, kind, title, dur, draft } = retried;
  const record = await transcribeAgain(recId);
  Object.assign(retried, { step: 1, failure: null, since: Date.now() });
  pending.enqueue({ ...record, title: record.title || title, duration_sec: record.duration_sec || dur }, kind, { draft });
}

const published = {
  active: () => progress !== null,
  owns: (recId: string) => progress !== null && (!progress.recId || progress.recId === recId),
  start,
  step,
  progress: moved,
  attachAudio,
  done,
  fail,
  abort,
};

declare global {
  interface Window {
    __kxZdtGen: typeof published;
  }
}

publish({ __kxZdtGen: published });
