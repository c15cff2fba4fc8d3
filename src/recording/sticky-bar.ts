import { html, render } from 'lit-html';
import { App, fmtDur, icon, on } from '../core';
import { whileRecording } from './clock';
import type { RecorderState } from './recorder-state';

const LABELS: { [state in RecorderState]: string } = { recording: '正在录音', paused: '正在录音（已暂停）', ended: '录音已中断', unknown: '正在确认录音状态' };

/** Says on every other view that a recording runs; a tap leads back to it. */
export function installStickyBar(): void {
  const bar = document.createElement('button');
  bar.id = 'kxRecSticky';
  bar.type = 'button';
  bar.addEventListener('click', () => App._switchTo('transcript'));
  const draw = (time: string, label: string) =>
    render(html`<span class="dot"></span><span class="label">${label}</span><span class="timer">${time}</span>${icon('forward')}`, bar);
  document.body.append(bar);
  draw('00:00', '正在录音');
  whileRecording((session) => draw(fmtDur(Math.floor(session.seconds())), LABELS[session.recorder.state]));
  on('recording-changed', ({ recording }) => bar.classList.toggle('is-on', recording));
}
