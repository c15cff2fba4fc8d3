/*
 * Runs the progress screen that covers the summary view while minutes are being made. `screen`
 * holds the single current state; functions change it and then call paint, which draws it through
 * progressLayer. Changes come from the pending queue's events, from the open record, from the
 * person's taps and from scripts that use window.__kxZdtGen. start() ties all listeners to one
 * abort signal, and close() undoes everything by aborting it.
 */
import { render } from 'lit-html';
import { App, navigateTo, on, publish, toast, viewElement, type Recording } from '../core';
import { API } from '../net';
import { reasonOf } from './generation-texts';
import { progressLayer, type Screen, type ScreenOptions } from './generation-view';
import { pending } from './pending-queue';
import { reprocess } from './reprocess';
import type { PendingEntry, PendingEvent } from './types';

// Stands in the summary view while a recording's minutes are being made. One at a time; leaving the view ends it,
// the work goes on without it.

let screen: Screen | null = null;

/**
 * Replaces a screen that is still up. Without a recId the screen ignores the queue and the open
 * record, and is moved only through the published functions.
 */
function start(options: ScreenOptions = {}): void {
  close();
  const recId = options.recId ?? '';
  const element = document.createElement('div');
  element.className = 'kx-zdt kx-zdt-gen';
  // The options are spread first so that the fields below win. `since` comes from the queue where
  // it knows the recording, so a screen opened late doesn't start its countdown anew.
  const mine: Screen = {
    ...options,
    recId,
    dur: options.dur || 0,
    draft: pending.draft(recId),
    tab: 'minutes',
    step: 0,
    note: '',
    pct: null,
    failure: null,
    retry: 'offered',
    arrived: false,
    since: pending.get(recId)?.startedAt ?? Date.now(),
    element,
    audio: new Audio(),
    scope: new AbortController(),
  };
  screen = mine;
  App.summaryMode = 'detail';
  navigateTo('summary');
  const view = viewElement('summary');
  view.classList.remove('is-list-mode');
  view.prepend(element);
  document.documentElement.classList.add('kx-genscreen-on');

  const { signal } = mine.scope;
  on('view-entered', ({ view }) => view !== 'summary' && close(), signal);
  on('record-changed', followOpenRecord, signal);
  on('pending-changed', followQueue, signal);
  for (const event of ['timeupdate', 'play', 'pause', 'loadedmetadata']) mine.audio.addEventListener(event, paint, { signal });
  // The countdown depends on the clock alone, so it needs a repaint each second. An interval takes
  // no signal and is cleared by hand on abort.
  const clock = setInterval(paint, 1000);
  signal.addEventListener('abort', () => clearInterval(clock));
  paint();
}

/** Gives the view back to the record's detail. */
function close(): void {
  if (!screen) return;
  const { scope, audio, element } = screen;
  // Set to null first: whatever the following lines set off finds no screen and does nothing.
  screen = null;
  scope.abort();
  audio.pause();
  element.remove();
  document.documentElement.classList.remove('kx-genscreen-on');
}

function followOpenRecord(record: Recording | null): void {
  if (!screen?.recId) return;
  if (App.activeId !== screen.recId) close();
  else offerStoredSound(record);
}

/** After a restart the sound of the page is gone; the service has it. */
function offerStoredSound(record: Recording | null): void {
  // Sound that is already attached stays, and another record's sound is never taken.
  if (screen?.audio.src || record?.id !== screen?.recId || !record?.metadata?.audio_path) return;
  attachAudio(API.audioGet(record.id), record.duration_sec);
}

function followQueue({ recId, state, remainText, pct, data, expired }: PendingEvent): void {
  if (!screen?.recId) return;
  // An expiry may be announced with another recording's id, so this looks up whether the screen's
  // own entry has expired.
  if (expired && pending.get(screen.recId)?.expiredAt) return fail('service_failed');
  // From here on, only events of this recording count. Apart from 'gone', they need a remainText
  // to have any effect, 'done' and 'tr_failed' included.
  if (recId !== screen.recId) return;
  if (state === 'gone') {
    // Without an end of its work the record was deleted.
    if (!screen.failure && !screen.arrived) abort();
  } else if (remainText === undefined) {
    // A readable draft changes nothing here.
  } else if (state === 'transcribing') step(2, `生成转写 · ${remainText}`, pct);
  else if (state === 'summarizing') step(3, `整理纪要 · ${remainText}`, pct);
  else if (state === 'done' && data) void done(recId);
  else if (state === 'tr_failed') fail('service_failed');
}

/** Never moves back. */
function step(index: number, note = '', pct?: number): void {
  if (!screen) return;
  // At step 3, step(2) stays at 3, and step(9) gives 3 as well. Note and percentage are replaced
  // even then, and a shown failure is cleared.
  Object.assign(screen, { step: Math.max(screen.step, Math.min(3, index)), note, pct: percent(pct), failure: null });
  paint();
}

function progress(note?: string, pct?: number, sub?: string): void {
  if (!screen) return;
  // Unlike step(), this keeps what the caller leaves out: an empty note or a negative percentage
  // changes nothing.
  Object.assign(screen, { note: note || screen.note, pct: percent(pct) ?? screen.pct, sub: sub || screen.sub });
  paint();
}

/**
 * 130 becomes 100, and 0 stays 0; -1 or a missing value becomes null, which shows no bar.
 */
const percent = (value?: number) => (value !== undefined && value >= 0 ? Math.min(100, value) : null);

function attachAudio(url: string, seconds?: number): void {
  if (!screen || !url) return;
  // Nothing is loaded before the person plays it. Until then the length shown is `dur`.
  screen.audio.preload = 'none';
  screen.audio.src = url;
  if (seconds) screen.dur = seconds;
  paint();
}

/** The record's detail takes over, with the minutes. */
async function done(recId?: string): Promise<void> {
  // Remembered because opening the record takes time. `arrived` is set before that, so that a
  // 'gone' event meanwhile doesn't send the person away.
  const finished = screen;
  if (finished) finished.arrived = true;
  const isOpen = () => !recId || App.activeRecord?.id === recId;
  if (!isOpen()) await App.setActive(recId!);
  // Closed or replaced in the meantime: a newer screen must not be ended by this one.
  if (screen !== finished) return;
  // The view must not show another recording's minutes in its place.
  if (isOpen()) close();
  else abort();
}

function fail(reason?: string, text = ''): void {
  if (!screen) return;
  Object.assign(screen, { failure: { reason: reasonOf(reason), text }, retry: 'offered' });
  paint();
}

function abort(): void {
  if (!screen) return;
  close();
  navigateTo('rec');
}

function show(tab: Screen['tab']): void {
  if (!screen) return;
  screen.tab = tab;
  paint();
}

async function retry(): Promise<void> {
  // The outcome is written to this object, even if another screen has taken its place by then.
  const retried = screen;
  if (!retried) return;
  if (!retried.recId && !retried.onRetry) return toast('已录内容在后台重传中，完成后消息中心通知');
  retried.retry = 'running';
  paint();
  try {
    if (retried.onRetry) await retried.onRetry();
    else await makeAgain(retried);
  } catch {
    // A caller's own retry may be tried again under the same label; a refused reprocessing gets a
    // different one.
    retried.retry = retried.onRetry ? 'offered' : 'refused';
  }
  paint();
}

async function makeAgain(retried: Screen): Promise<void> {
  const { recId, kind, title, dur, draft } = retried;
  const record = await reprocess(recId, 'everything');
  // Assigned directly because step() can't go back from 3 to 1. It precedes enqueue, so that the
  // queue's steps count from the new start.
  Object.assign(retried, { step: 1, failure: null, since: Date.now() });
  pending.enqueue({ ...record, title: record.title || title, duration_sec: record.duration_sec || dur }, kind, { draft });
}

function paint(): void {
  if (screen) render(progressLayer(screen, { show, retry }), screen.element);
}

/** Shows how far a recording that is waited for has come. */
export function showProgress({ recId, kind, title, durationSec, localAudio }: PendingEntry, reached: PendingEvent): void {
  start({ kind, recId, title, dur: durationSec });
  if (localAudio) attachAudio(localAudio.url, localAudio.dur || durationSec);
  else offerStoredSound(App.activeRecord);
  // This event came before the screen was listening, so it is applied by hand.
  followQueue(reached);
}

const published = {
  active: () => screen !== null,
  // A screen without a recId claims every recording.
  owns: (recId: string) => screen !== null && (!screen.recId || screen.recId === recId),
  start,
  step,
  progress,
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
