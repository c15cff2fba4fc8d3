/*
 * Draws a row of buttons under a display that mimics a recorder's. The display shows a text set
 * through __kx_setOled or, without one, the text for the active view. Both ways end in the same
 * `draw`, which `enter` replaces on each visit.
 */
import { html } from 'lit-html';
import { App } from '../app';
import { on } from '../events';
import { activeView } from '../places/navigation';
import type { Visit } from '../places/views';
import { keepDrawn } from './drawn';
import '../ui/chip-line.css';
import './pills.css';

const PILLS = { rec: '录音', agent: 'AI 助手', talk: '翻译' };

/** Text of the drawn recorder's display for each view. */
const DISPLAY: { [view: string]: [sign: string, text: string] } = {
  transcript: ['●', 'REC'],
  summary: ['✓', '纪要已生成'],
  todos: ['◆', '自动执行'],
  agent: ['◆', 'AI 工作流'],
  confirm: ['▲▼', '请按 ▲ 确认 ▼ 取消'],
  memory: ['∾', '我的记忆'],
};

/**
 * Empty means that the view's own text is shown.
 */
let written = '';
/**
 * Does nothing until the first visit. After a visit has ended, the function left here does nothing
 * either, because keepDrawn checks the signal.
 */
let draw: () => void = () => undefined;

/** Shows a text on the display until another view is entered. */
export function __kx_setOled(_band: unknown, text: string): void {
  // Stored even while the surface is hidden, so the next visit starts with it.
  written = text;
  draw();
}

/** Buttons for the main views, search and help, with a drawn recorder's display. */
export function enter(visit: Visit): void {
  // Comes before keepDrawn, which listens to the same event: the old text must be gone by the time
  // it redraws.
  on('view-entered', () => (written = ''), visit.signal);
  draw = keepDrawn(visit, () => {
    const view = activeView() ?? 'rec';
    // Views without an entry get the standby text. With no active view, for example, `view` is
    // 'rec', which DISPLAY lacks, so the result is '·' and '待机中'.
    const [sign, text] = DISPLAY[view] ?? ['·', '待机中'];
    return html`<p class="card-oled"><span class="oled-ico">${sign}</span> <span class="oled-text">${written || text}</span></p>
      <div class="proto-pills chip-line">
        ${Object.entries(PILLS).map(
          ([name, label]) =>
            html`<button type="button" class="chip proto-pill ${name === view ? 'accent' : ''}" data-proto-go=${name}>${label}</button>`,
        )}
        <button type="button" class="chip proto-pill" id="kx-search-trigger" @click=${() => App.openGlobalSearch()}>
          全局搜索 <kbd>K</kbd>
        </button>
        <button type="button" class="chip proto-pill" id="kx-help-trigger" @click=${() => App.showHelp()}>帮助</button>
      </div>`;
  }, 'view-entered');
}
