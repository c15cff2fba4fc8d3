import { html } from 'lit-html';
import { icon } from '../ui/icons';
import type { Visit } from '../places/views';
import { keepDrawn } from './drawn';
import './ask.css';

const QUESTIONS = ['今天有什么待办', '总结昨天的会'];

/** A field above the list of recordings that asks the assistant. */
export function enter(visit: Visit): void {
  keepDrawn(visit, () => html`<button type="button" class="field" data-kx-ask="">${icon('spark')}问问你的记录…</button>
    <div class="asks">
      ${QUESTIONS.map((question) => html`<button type="button" class="chip" data-kx-ask=${question}>${question}</button>`)}
    </div>`);
}
