import { $, $$, announce, App, define, fmtClock, on } from '../core';
import { isSafe, UNSAVED } from '../pipeline';
import { whileRecording } from './clock';
import type { RecorderState } from './recorder-state';
import type { RecordingSession } from './session';

declare module '../core/app' {
  interface AppOperations {
    /** Shows the record button as recording or idle. */
    _setRecBtn(recording: boolean): void;
  }
}

const LABELS: { [state in RecorderState]: string } = {
  recording: '正在录音',
  paused: '录音已暂停',
  ended: '录音已中断',
  unknown: '正在确认录音状态',
};

/** The recording's state, for views other than the recording view. */
export function labelOf({ recorder, isHeld, kept }: RecordingSession): string {
  const state = isHeld ? '录音已被系统暂停' : LABELS[recorder.state];
  return isSafe(kept) ? state : `${state} · ${UNSAVED}`;
}

/** The clock of the recording view, without hours before the first one has passed. */
export const lengthOf = (session: RecordingSession) => fmtClock(session.seconds()).replace(/^00:/, '');

const IDLE = '开始录音';

/** Tells after `ms` why nothing is recorded yet, in place of the idle label, until the returned function is called. */
export function setIdleLabel(text: string, ms = 0): () => void {
  const label = $('#kxRecLabel')!;
  const timer = setTimeout(() => announce((label.textContent = text)), ms);
  return () => {
    clearTimeout(timer);
    label.textContent = IDLE;
  };
}

function setRecBtn(recording: boolean): void {
  const button = $('.phone-recbtn');
  button?.classList.toggle('is-rec', recording);
  if (button) button.ariaLabel = recording ? '录音中' : '开始录音';
}

/** The record button of the start screen and the label beside it. */
export function installRecordRow(): void {
  define({ _setRecBtn: setRecBtn });
  const label = $('#kxRecLabel')!;
  whileRecording((session) => {
    label.textContent = `${labelOf(session)} · ${lengthOf(session)}${session.recorder.isPaused ? ' · 在「转写」继续或完成' : ''}`;
  });
  on('recording-changed', ({ session }) => {
    if (!session) label.textContent = IDLE;
    else $('.phone-recbtn')!.ariaLabel = session.recorder.isPaused ? '录音已暂停' : '录音中';
    const marks = `标记 ${session?.marks.length ?? 0}`;
    for (const control of $$('.kx-recrow [data-kx-rec-act="mark"] .lbl')) control.textContent = marks;
    for (const control of $$<HTMLButtonElement>('.kx-recrow [data-kx-rec-act="pause"]')) {
      control.disabled = session?.recorder.hasEnded ?? false;
      control.ariaBusy = String(session?.recorder.hasQueuedRequest ?? false);
      $('.lbl', control)!.textContent = session?.recorder.isPaused ? '继续' : '暂停';
    }
  });
}

/** Recording starts on press, before the click. The button never ends a recording: while one runs, it opens the recording view. */
export function installRecordButton(): void {
  const button = $('.phone-recbtn')!;
  let startedByPress = false;
  // On first use the system's microphone prompt delays the start.
  const start = () => {
    button.ariaBusy = 'true';
    void App.toggleRecord().finally(() => (button.ariaBusy = 'false'));
  };
  // The inline handler has marked a tap that came before this script.
  button.onclick = null;
  if (button.ariaBusy === 'true') start();
  button.addEventListener('pointerdown', (event) => {
    startedByPress = event.button === 0 && !App.recording;
    if (startedByPress) start();
  });
  button.addEventListener('click', (event) => {
    // The button's own link would open the recording view before the recording has started.
    event.stopPropagation();
    // After a press the view may change before its click arrives. Keys and scripts click without a press.
    const handled = startedByPress && event.detail > 0;
    startedByPress = false;
    if (handled) return;
    if (App.recording) App._switchTo('transcript');
    else start();
  });
}
