import { html } from 'lit-html';
import { $, $$, App, fmtDur, on, timeOf, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { refreshTodos, todoCount } from './all-todos';
import { weekStart } from './week';
import './hero.css';

const COUNT_MS = 900;

/** Three figures that count up from zero. The bar above them gets a shadow once the page is scrolled. */
export function enter(visit: Visit): void {
  const { view, signal } = visit;
  keepDrawn(visit, () => html`<p class="dt36-hero-eyebrow">KESTRIX · 工作记忆</p>
    <h2 class="dt36-hero-title">让录音变成<span class="accent">记忆</span></h2>
    <dl class="dt36-hero-stats">
      ${[
        ['records', '近 7 天录音'],
        ['duration', '累计时长'],
        ['todos', '活跃待办'],
      ].map(([stat, label]) => html`<div><dd class="val" data-stat=${stat}></dd><dt>${label}</dt></div>`)}
    </dl>`,
  );
  const count = () => {
    const figures: { [stat: string]: [number, (value: number) => string] } = {
      records: [App.records.filter((record) => timeOf(record) >= weekStart()).length, (value) => String(Math.round(value))],
      duration: [App.records.reduce((sum, { duration_sec = 0 }) => sum + duration_sec, 0), fmtDur],
      todos: [todoCount(), (value) => String(Math.round(value))],
    };
    const start = performance.now();
    const step = (now: number) => {
      // A frame's timestamp can lie slightly before `start`, hence the lower limit of 0.
      const done = Math.min(1, Math.max(0, now - start) / COUNT_MS);
      for (const value of $$('.val', view)) {
        const [end, text] = figures[value.dataset.stat!]!;
        // Fast at first, then slower: at half the time the factor is 0.5 × 1.5 = 0.75, so 40 shows
        // as 30.
        value.textContent = text(end * done * (2 - done));
      }
      if (done < 1 && !signal.aborted && newest === start) requestAnimationFrame(step);
    };
    // Set before the first step, which compares it with its own start.
    newest = start;
    step(start);
  };
  let newest = 0;
  on('todos-changed', count, signal);
  on('records-changed', ({ id }) => id || refreshTodos(), signal);
  count();
  refreshTodos();

  const content = $('.phone-screen-content')!;
  const elevate = () => $('.phone-topbar')!.classList.toggle('is-elevated', !signal.aborted && content.scrollTop > 4);
  content.addEventListener('scroll', elevate, { passive: true, signal });
  // By now `signal.aborted` is true, so this call removes the shadow from the top bar.
  signal.addEventListener('abort', elevate);
}
