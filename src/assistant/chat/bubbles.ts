/*
 * Turns an exchange of the chat into lit-html templates: the question as it stands, and the answer
 * with its steps, text, documents, approval button and sources. `answerBubble` chooses between the
 * failed and the ordinary drawing by the exchange's state. Document texts aren't part of the
 * answer; they come from `documentOf`, which loads them on first request. The buttons lead on to
 * records, documents, the approval view or another try of the same exchange.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { icon, iconInText, navigateTo, openRecord } from '../../core';
import { awaitsDecision } from '../../core/drafts/stored-decisions';
import { markdown } from '../../core/markdown';
import { MOST_TRIES, type Exchange } from '../../core/answers/chat';
import { citedIn, saidBy, type RunProgress, type Source, type Step } from '../../core/answers/progress';
import { isText, openDocument } from '../workspace/document-sheet';
import { documentOf } from './documents';
import { BROKEN_OFF, generalChat } from './general-chat';

const MOST_SOURCES = 6;

export function questionBubble({ label }: Exchange): TemplateResult {
  return html`<p class="kx-chat-msg kx-chat-user">${label}</p>`;
}

/**
 * The list given to `guard` has to name whatever can alter the drawing. Document texts are in it
 * because they arrive later without changing the answer, and asking for them here also starts
 * their loading.
 */
export function answerBubble(exchange: Exchange, isCurrent: boolean): TemplateResult {
  const { state, answer, tries } = exchange;
  // `guard`: while the newest answer grows, the others aren't drawn again.
  return html`<div class="kx-chat-msg kx-chat-asst" id=${isCurrent ? 'kx-chat-cur' : nothing} aria-busy=${state === 'answering'}>
    ${guard([state, answer, tries, awaitsDecision(answer), ...answer.steps.map((step) => documentOf(step, answer.steps))],
      () => (state === 'unanswered' ? failed(exchange) : answered(exchange)))}
  </div>`;
}

/**
 * Draws a growing answer as well as a finished one. The waiting line shows just while there is no
 * text, no step and no source.
 */
function answered({ answer, tries }: Exchange): TemplateResult {
  const { steps } = answer;
  const sources = citedIn(answer);
  const text = saidBy(answer);
  if (!text && steps.length + sources.length === 0) return html`<p class="thinking">${tries > 1 ? 'AI 正在重试…' : 'AI 正在思考…'}</p>`;
  return html`
    ${steps.length ? html`<p class="tools">${steps.map(toolChip)}</p>` : nothing}
    ${text ? markdown(text) : nothing}
    ${steps.map((step) => documentCard(step, steps))}
    ${awaitsDecision(answer)
      ? html`<button type="button" class="button" @click=${() => toApproval(answer)}>${icon('warning')}查看待确认</button>`
      : nothing}
    ${sources.length ? html`<div class="sources"><span>引用来源</span>${sources.slice(0, MOST_SOURCES).map(sourceButton)}</div>` : nothing}`;
}

export function toApproval({ snapshot }: RunProgress): void {
  // Without a record to open, the user is taken to today's to-dos instead.
  if (snapshot?.record_id) void openRecord(snapshot.record_id, 'confirm');
  else navigateTo('todohub', 'today');
}

export function toolChip({ name, risk, output }: Step): TemplateResult {
  // Undefined means the step is still running; an empty output already counts as done.
  const state = output === undefined ? '…' : iconInText('check');
  return html`<span class="chip kx-chat-tool kx-chat-tool-${risk.toLowerCase()}">${name} ${state}</span>`;
}

/** Kind and title of a document, whose file is named time__kind__title__id. */
function documentLabel(path: string): string {
  // `||` also catches the empty last piece of a path that ends in a slash, which `??` would let
  // through.
  const name = (path.split('/').at(-1) || '生成的内容').replace(/\.(md|txt|json|html)$/i, '');
  const parts = name.split('__');
  // For example, `notes/0930__纪要__周会__a1.md` becomes `纪要·周会`, while `a.md` has too few parts and
  // shows as `a`.
  return parts.length >= 3 ? `${parts[1]}·${parts[2]}` : name;
}

function documentCard(step: Step, steps: Step[]): TemplateResult | typeof nothing {
  const { path } = step;
  if (!path) return nothing;
  // Undefined is still loading, null couldn't be read. With null neither text nor loading line
  // appears, but the button to open the document stays.
  const text = documentOf(step, steps);
  return html`<section class="kx-chat-art">
    <h3>${icon('document')}${documentLabel(path)}</h3>
    ${text ? html`<div class="kx-chat-art-body">${markdown(text)}</div>` : nothing}
    ${isText(path) && text === undefined ? html`<p>正在载入正文…</p>` : nothing}
    <button type="button" data-artifact-path=${path} @click=${() => void openDocument(path)}>打开完整文档${iconInText('forward')}</button>
  </section>`;
}

function sourceButton({ id, title, score, available, accessible }: Source): TemplateResult {
  // The flags close a source just when they are explicitly false; one that lacks them counts as
  // open, provided it has an id.
  const isThere = Boolean(id) && available !== false && accessible !== false;
  // The type check lets a score of 0 appear as 0.00, where a plain truth test would drop it.
  const name = `《${title || id || '录音'}》${isThere ? '' : ' · 不可访问'}${typeof score === 'number' ? ` ${score.toFixed(2)}` : ''}`;
  return html`<button type="button" class="chip" data-src-id=${isThere ? id : nothing} ?disabled=${!isThere}
    @click=${() => void openRecord(id)}>${name}</button>`;
}

/**
 * What had arrived before the break stays above the notice. The button hands over the same
 * exchange, so a new try continues in this bubble until `tries` reaches the limit.
 */
function failed(exchange: Exchange): TemplateResult {
  const { answer: { text }, tries } = exchange;
  return html`${text ? markdown(text) : nothing}
    <p class="broken">${BROKEN_OFF}</p>
    ${tries < MOST_TRIES
      ? html`<button type="button" class="button" @click=${() => void generalChat().answer(exchange)}>${icon('retry')}重试当前问题</button>`
      : html`<p class="broken">已达到本次重试上限，请稍后再试</p>`}`;
}
