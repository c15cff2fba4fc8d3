import { $, $$, App, define, fmtDur, on } from '../core';
import { isSafe, UNSAVED } from '../pipeline';
import { whileRecording } from './clock';
import type { RecorderState } from './recorder-state';
import type { RecordingSession } from './session';

declare module '../core/app' {
  interface AppOperations {
    /** Shows the record button as recording or at rest. */
    _setRecBtn(recording: boolean): void;
  }
}

const LABELS: { [state in RecorderState]: string } = { recording: '正在录音', paused: '录音已暂停', ended: '录音已中断', unknown: '正在确认录音状态' };

/** What is said of a recording wherever it isn't in sight itself. */
export function labelOf({ recorder, isHeld, kept }: RecordingSession): string {
  const state = isHeld ? '录音已被系统暂停' : LABELS[recorder.state];
  return isSafe(kept) ? state : `${state} · ${UNSAVED}`;
}

const AT_REST = '开始录音';

/** Says something else beside the record button while nothing is recorded, until the returned function is called. */
export function sayAtRest(text: string): () => void {
  const label = $('#kxRecLabel')!;
  label.textContent = text;
  return () => (label.textContent = AT_REST);
}

function setRecBtn(recording: boolean): void {
  const button = $('.phone-recbtn');
  button?.classList.toggle('is-rec', recording);
  if (button) button.ariaLabel = recording ? '录音中' : '开始录音';
}

/** The record button of the start screen and the words beside it. */
export function installRecordRow(): void {
  define({ _setRecBtn: setRecBtn });
  const label = $('#kxRecLabel')!;
  whileRecording((session) => {
    label.textContent = `${labelOf(session)} · ${fmtDur(Math.floor(session.seconds()))}${session.recorder.isPaused ? ' · 在「转写」继续或完成' : ''}`;
  });
  on('recording-changed', ({ session }) => {
    if (!session) label.textContent = AT_REST;
    else $('.phone-recbtn')!.ariaLabel = session.recorder.isPaused ? '录音已暂停' : '录音中';
    const marks = `标记 ${session?.marks.length ?? 0}`;
    for (const control of $$('.kx-recrow [data-kx-rec-act="mark"] .lbl')) control.textContent = marks;
    for (const control of $$<HTMLButtonElement>('.kx-recrow [data-kx-rec-act="pause"]')) {
      control.disabled = session?.recorder.hasEnded ?? false;
      control.ariaBusy = String(session?.recorder.willChange ?? false);
      $('.lbl', control)!.textContent = session?.recorder.isPaused ? '继续' : '暂停';
    }
  });
}

/** A press starts at once. The button never ends a recording: while one runs it leads back to it. */
export function installRecordButton(): void {
  const button = $('.phone-recbtn')!;
  let startedByPress = false;
  // The first time, the system asks for the microphone before anything can be recorded.
  const start = () => {
    button.ariaBusy = 'true';
    void App.toggleRecord().finally(() => (button.ariaBusy = 'false'));
  };
  // A tap may have come before the script.
  button.onclick = null;
  if (button.ariaBusy === 'true') start();
  button.addEventListener('pointerdown', (event) => {
    startedByPress = event.button === 0 && !App.recording;
    if (startedByPress) start();
  });
  button.addEventListener('click', (event) => {
    // The view that the button names is shown once the recording runs, not before.
    event.stopPropagation();
    // A press shows the recording view, so that its click may never come here; keys and scripts click without one.
    const handled = startedByPress && event.detail > 0;
    startedByPress = false;
    if (handled) return;
    if (App.recording) App._switchTo('transcript');
    else start();
  });
}
