/*
 * Draws the chat about one recording and sends its questions. The field, the quick questions and
 * the button on a failed answer all go through `send`, which hands the question to the recording's
 * chat and repaints. A question that isn't sent yet is held in `typed` under the recording's key,
 * and the field is drawn from there. The pane is scrolled after a question has been asked, and
 * followed while the field grows.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, icon, navigateTo, openRecord, type Recording } from '../../core';
import type { Exchange } from '../../core/answers/chat';
import type { Source } from '../../core/answers/progress';
import { awaitsDecision } from '../../core/drafts/stored-decisions';
import { markdown } from '../../core/markdown';
import { typed } from '../../core/ui/typed';
import { grow, sendsOnEnter } from '../../core/ui/growing-field';
import { keepAtNewest } from '../../core/ui/follow-newest';
import { keepingRowFocus } from '../../core/ui/keeping-row-focus';
import { repaint, showTab } from '../shown';
import { chatAbout, problemOf, questionKey, answerText } from './recording-chat';
import './ask.css';

const QUICK_QUESTIONS = ['这次会定了哪些决策？', '有哪些待办和负责人？', '有没有需要我跟进的风险？'];
const MAX_SOURCES = 6;

/**
 * `guard` draws an exchange again only if one of the listed values is a different one. A growing
 * answer therefore has to be a new object each time, and anything else that `bubbles` comes to
 * show must be added to that list.
 */
export function askTab(record: Recording, suggestions?: TemplateResult): TemplateResult {
  const { exchanges, isAnswering } = chatAbout(record.id);
  const key = questionKey(record.id);
  const type = (event: Event) => {
    // The template writes the stored text back into the field, so input that wasn't kept here
    // would be lost at the next repaint.
    typed.keep(key)(event);
    growNow();
  };
  return html`<div class="kx-zchat">
    ${suggestions ?? nothing}
    <div class="kx-zchat-scr" role="group" aria-label="问答">
      ${exchanges.length
        ? repeat(exchanges, ({ key: id }) => id, (exchange) => {
            const { answer, state, error } = exchange;
            return guard([answer, state, error, awaitsDecision(answer)], () => bubbles(record, exchange));
          })
        : html`<div class="state kx-zchat-empty">
            ${icon('chat')}
            <strong>问我关于这次录音的任何问题</strong>
            <span>我读过这条录音的转写与纪要，可以帮你回顾决策、待办、风险与人物。</span>
            ${QUICK_QUESTIONS.map((question) =>
              html`<button type="button" class="chip kx-zchat-chip" data-zchat-q=${question}
                @click=${() => send(record, question)}>${question}</button>`)}
          </div>`}
    </div>
    <form class="kx-zchat-inbar" @submit=${(event: Event) => { event.preventDefault(); send(record); }}>
      <textarea class="field kx-zchat-in" rows="1" placeholder="问这段录音…" aria-label="问这段录音…" enterkeyhint="send"
        .value=${live(typed.text(key))} @input=${type} @focus=${growNow} @keydown=${sendsOnEnter(() => send(record))}></textarea>
      <button class="icon-button primary kx-zchat-send" ?disabled=${isAnswering} aria-label="发送">${icon('send')}</button>
    </form>
  </div>`;
}

function bubbles(record: Recording, exchange: Exchange): TemplateResult {
  const { question, answer, state } = exchange;
  const { sources } = answer;
  const text = answerText(exchange);
  // Text and problem can both be there: an answer that broke off shows what has come, and below it
  // the button that asks again. Only when both are empty does the thinking line appear.
  const problem = problemOf(exchange);
  return html`<div class="kx-zchat-row user"><p>${question}</p></div>
    <div class="kx-zchat-row ai" aria-busy=${state === 'answering'}>
      ${text ? markdown(text) : nothing}
      ${problem ? html`<button type="button" class="failed" @click=${() => send(record, question, exchange)}>${problem}</button>` : nothing}
      ${text || problem ? nothing : html`<p class="kx-zchat-think">思考中…</p>`}
      ${awaitsDecision(answer)
        ? html`<button type="button" class="button" @click=${() => navigateTo('confirm')}>${icon('warning')}查看待确认</button>`
        : nothing}
      ${sources.length
        ? html`<div class="sources">
            ${sources.slice(0, MAX_SOURCES).map((source) =>
              html`<button type="button" class="chip kx-zchat-srcchip" data-zchat-src=${source.id}
                @click=${() => openSource(record, source)}>《${source.title || source.id || '录音'}》</button>`)}
          </div>`
        : nothing}
    </div>`;
}

/**
 * A source without an id, or one that is this very recording, leads to the summary tab instead of
 * opening a recording.
 */
function openSource(record: Recording, { id }: Source): void {
  if (id && id !== record.id) void openRecord(id);
  else showTab('summary');
}

/** Sends the typed question, or `question`. While an answer is growing it waits in the field. */
function send(record: Recording, question?: string, failed?: Exchange): void {
  const chat = chatAbout(record.id);
  const key = questionKey(record.id);
  const text = question ?? typed.text(key);
  keepingRowFocus($('.kx-zchat-scr')!, '.kx-zchat-empty, .kx-zchat-row', () => {
    // A blank question isn't asked, nor is one while an answer is coming. A retry goes to
    // `answerLast` with its failed exchange, so it isn't asked as a new question.
    const isAsked = !chat.isAnswering && text.trim() && (failed ? chat.answerLast(failed) : chat.ask(text.trim()));
    // A question that wasn't sent is put into the field unless something is typed there. A quick
    // question tapped during an answer fills an empty field, but leaves a half-written question
    // alone. Once asked, only a question from the field clears the stored text.
    if (!isAsked) typed.set(key, typed.text(key) || text);
    else if (question === undefined) typed.forget(key);
    // The repaint has to come before the height is read below, or the scroll would stop short of
    // the new question.
    repaint();
    const pane = $('.kx-zdt-scr')!;
    // Asking moves to the end even if the reader has scrolled up, unlike `followChat`.
    if (isAsked) pane.scrollTop = pane.scrollHeight;
  });
  // The field may have been emptied or filled above, so its height is fitted again.
  growNow();
}

/** Keeps the end of the chat in sight, unless the reader has scrolled up. Without questions, the tab is read from its top. */
export function followChat(): void {
  const pane = $('.kx-zdt-scr')!;
  if ($('.kx-zchat-row', pane)) keepAtNewest(pane);
}

function growNow(): void {
  grow($('.kx-zchat-in')!);
  followChat();
}
