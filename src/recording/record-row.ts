import { $, $$, App, define, fmtDur, on } from '../core';
import { whileRecording } from './clock';

declare module '../core/app' {
  interface AppOperations {
    /** Shows the record button as recording or at rest. */
    _setRecBtn(recording: boolean): void;
  }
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
    const time = fmtDur(Math.floor(session.seconds()));
    if (session.interrupted) label.textContent = `录音已中断 · ${time}`;
    else label.textContent = session.paused ? `已暂停 · ${time} · 在「转写」继续或完成` : `正在录音 · ${time}`;
  });
  on('recording-changed', ({ session }) => {
    if (!session) label.textContent = '开始录音';
    else $('.phone-recbtn')!.ariaLabel = session.paused ? '录音已暂停' : '录音中';
    const marks = `标记 ${session?.marks.length ?? 0}`;
    for (const control of $$('.kx-recrow [data-kx-rec-act="mark"] .lbl')) control.textContent = marks;
    for (const control of $$<HTMLButtonElement>('.kx-recrow [data-kx-rec-act="pause"]')) {
      control.disabled = session?.interrupted ?? false;
      control.ariaBusy = String(session?.willChange ?? false);
      $('.lbl', control)!.textContent = session?.paused ? '继续' : '暂停';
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
