/*
 * Draws the recording view and keeps it in step with the current session. Each `recording-changed`
 * event renders the whole template again, while the clock's text is written straight into its
 * element between those events. Entering the view with nothing to show leads back to the list;
 * otherwise the waveform is drawn.
 */
import { html, render } from 'lit-html';
import { $, activeView, announce, defineView, fetchAhead, fmtClock, icon, navigateBack, navigateTo, on, viewElement } from '../core';
import { whileRecording } from './clock';
import { currentRecording, type RecordingChange } from './current';
import type { Follower } from './follower';
import type { RecorderState } from './recorder-state';

const STATES: { [state in RecorderState]: string } = {
  recording: '录音中',
  paused: '已暂停',
  ended: '录音已中断',
  unknown: '正在确认录音状态',
};

type Session = RecordingChange['session'];

/**
 * A hold by the system comes first, because the recorder's own state is still `recording` then.
 * Without a session the text is that of a running recording.
 */
const stateText = (session: Session) => (session?.isHeld ? '已被系统暂停' : STATES[session?.recorder.state ?? 'recording']);

/**
 * The flags are read from the recorder at each render. Without a session they are undefined, which
 * leaves the pause button enabled and showing its pause icon. The time, the canvas and the caption
 * container hold no template values, so later renders leave alone what other code has put there.
 */
const template = (session: Session, { isPaused, hasEnded, hasQueuedRequest }: Partial<Follower> = session?.recorder ?? {}) => html`
  <header class="kx-s11-head">
    <button type="button" class="icon-button" aria-label="返回，录音继续" @click=${() => navigateBack('rec')}>${icon('back')}</button>
    <div class="head-text">
      <span class="kx-s11-live-state">${stateText(session)}</span>
      <h2 class="kx-s11-record-title">新录音</h2>
    </div>
  </header>
  <time class="phone-rectimer">00:00:00</time>
  <canvas class="phone-waveform" aria-hidden="true"></canvas>
  <div class="kx-rec-notices"></div>
  <div class="phone-transcript"><div id="kxStreamText"></div></div>
  <p class="consent">录制他人语音请先征得对方同意</p>
  <div class="kx-rec-actions">
    <button type="button" class="kx-rec-act" data-kx-rec-act="mark">
      <span class="ico">${icon('flag')}</span><span class="lbl">标记 ${session?.marks.length ?? 0}</span>
    </button>
    <button type="button" class="kx-rec-act done" data-kx-rec-act="done"><span class="ico"></span><span class="lbl">完成</span></button>
    <button type="button" class="kx-rec-act ${isPaused ? 'is-paused' : ''}" data-kx-rec-act="pause"
      ?disabled=${hasEnded ?? false} aria-busy=${hasQueuedRequest ?? false}>
      <span class="ico">${icon(isPaused ? 'play' : 'pause')}</span><span class="lbl">${isPaused ? '继续' : '暂停'}</span>
    </button>
  </div>
`;

/** True while the view shows the recording card's captions instead of a recording of the phone. */
const showsCard = () => viewElement('transcript').dataset.recSrc === 'pen';

export function installRecordingView(): void {
  const view = viewElement('transcript');
  render(template(null), view);
  const draw = () => void fetchAhead(() => import('./waveform')).then((part) => part?.drawWaveform(canvas));
  // Must follow the first render, which creates the canvas. lit-html keeps that element in later
  // renders, so this reference stays valid. `draw` uses it only when called, hence its place
  // above.
  const canvas = $<HTMLCanvasElement>('.phone-waveform', view)!;
  let announced = '';
  on('recording-changed', ({ session }) => {
    render(template(session), view);
    const state = session ? stateText(session) : '';
    // Other changes, such as a new mark, don't repeat the state aloud. The end of a recording sets
    // the text to empty, so the next recording is announced even if it begins in the same state.
    if (state !== announced) announce((announced = state));
    draw();
  });
  whileRecording((session) => ($('.phone-rectimer', view)!.textContent = fmtClock(session.seconds())));

  const isOver = () => !currentRecording() && !showsCard();
  defineView({ name: 'transcript', isOver });
  on('view-entered', ({ view: entered }) => {
    if (entered !== 'transcript') return;
    // The view is left only if it is still the active one; a user who is elsewhere by now stays
    // there.
    if (isOver() && activeView() === 'transcript') navigateTo('rec');
    else draw();
  });
}
