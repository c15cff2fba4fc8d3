/*
 * Adds a bar of five stages to each agent flow in the page. The state is read from the flow's
 * class, turned into a number of completed stages, and drawn once into an element of its own.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { $, $$ } from '../dom';
import './progress-bar.css';

const STAGES = ['输入', '调度', '执行', '校对', '闭环'];

/** Number of completed stages. */
const OVER = { done: 5, run: 3, pending: 4 };

export type WorkState = keyof typeof OVER;

/** A progress bar with the stages of a run. */
function progressBar(state: WorkState): TemplateResult {
  // For 'run', OVER is 3: places 0 to 2 are done, place 3 ('校对') is active and place 4 is pending.
  // For 'pending', four are done and the fifth is renamed '待确认'.
  const stages = STAGES.map((name, place) => {
    if (place < OVER[state]) return { name, is: 'done' };
    // A run that waits for approval isn't active.
    return state === 'pending' ? { name: '待确认', is: 'pending' } : { name, is: place === OVER[state] ? 'active' : 'pending' };
  });
  return html`<div class="agent-progress">
    <div class="agent-progress-bar">${stages.map(({ is }) => html`<i class="agent-progress-seg ${is}"></i>`)}</div>
    <div class="agent-stage-labels">${stages.map(({ name, is }) => html`<span class=${is}>${name}</span>`)}</div>
  </div>`;
}

export function __kx_paintProgress(root: ParentNode = document): void {
  for (const flow of $$('.agent-flow', root)) {
    const body = $('.agent-flow-body', flow);
    // The order matters if a flow has several of these classes: 'done' wins over 'run'.
    const state = (['done', 'run', 'pending'] as const).find((name) => flow.classList.contains(name));
    // A flow that has a bar is skipped, so repeated calls add no second one, but a later change of
    // state doesn't alter it either. The new div keeps lit away from the body's other content.
    if (body && state && !$('.agent-progress', body)) render(progressBar(state), body.appendChild(document.createElement('div')));
  }
}
