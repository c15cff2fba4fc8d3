/*
 * Draws the chat view and connects its field, microphone and buttons to the general chat. `enter`
 * sets up a visit: it paints once, then repaints at a limited pace when the chat changes, the user
 * returns or the microphone's state changes, for as long as the visit's signal lasts. Typing goes
 * through `type`, which keeps the draft; sending goes through `submit`, which clears field and
 * draft before it asks.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, activeView, define, icon, on, viewElement, type Visit } from '../../core';
import { drawingPaced } from '../../core/ui/drawing-paced';
import { followNewest } from '../../core/ui/follow-newest';
import { whenUserLeaves } from '../../net';
import { typed } from '../../core/ui/typed';
import { aiNote } from '../../core/ui/ai-mark';
import { onReturn } from '../../core/moments/on-return';
import { grow, sendsOnEnter } from '../../core/ui/growing-field';
import { keepingRowFocus } from '../../core/ui/keeping-row-focus';
import '../../core/ui/chip-line.css';
import { answerBubble, questionBubble } from './bubbles';
import './chat.css';
import { generalChat } from './general-chat';
import { askKey, type AskKey } from './ask-key';

const QUICK = [
  { label: '提取待办', question: '从我最近的录音里提取所有待办事项，标注负责人和截止时间。' },
  { label: '谁负责未兑现', question: '谁答应过的事情还没兑现？按逾期时间从早到晚列出来。' },
  { label: '总结风险', question: '总结一下有哪些风险和待确认的事项，逐条列出。' },
];

const TIP = '直接问问题，或让 AI 帮你做点事。它会查你的记忆、整理纪要、起草内容（外发类只生成草稿，待你确认）。无需先选录音。';

/** The name under which a question is kept until it is sent. */
const QUESTION_KEY = 'question';

declare module '../../core/app' {
  interface AppOperations {
    /** Draws the chat before its first visit. */
    initChat(): void;
  }
}

const field = (view?: HTMLElement) => $<HTMLTextAreaElement>('#kx-chat-input', view);

whenUserLeaves(() => {
  const input = field();
  // The template doesn't bind the field's value, so a redraw alone would leave the text standing.
  if (input) input.value = '';
});

/**
 * Outlives a visit: it is made at the first paint and relies on later renders keeping the same
 * message element.
 */
let follow: (() => void) | undefined;

export function enter({ view, signal }: Visit): void {
  // What is there on entering isn't new, so the first paint doesn't jump to the end on its
  // account.
  let newest = generalChat().exchanges.at(-1);
  const paint = () => {
    keepingRowFocus(view, '.kx-chat-asst', () => render(chat(microphone), view));
    const messages = $('#kx-chat-msgs', view)!;
    follow ??= followNewest(messages);
    // Scroll to a new question, even when the user has scrolled up.
    if (generalChat().exchanges.at(-1) !== newest) messages.scrollTop = messages.scrollHeight;
    newest = generalChat().exchanges.at(-1);
    follow();
    // An answer painted in a hidden page or behind another view hasn't been seen.
    if (activeView() === 'chat' && !document.hidden) generalChat().noteSeen();
  };
  const paintSoon = drawingPaced(paint, signal);
  // The field is passed as a function because it doesn't exist before the first paint.
  const microphone = askKey(() => field(view)!, paintSoon, signal);
  on('chat-changed', paintSoon, signal);
  onReturn(paintSoon, signal);
  // This has to come after `microphone` is set, since the template reads it, and before the next
  // two lines, which need the field to be there.
  paint();
  typed.showIn(field(view)!, QUESTION_KEY, signal);
  grow(field(view)!);
}

define({
  initChat() {
    if ($('#kx-chat-msgs')) return;
    const visit = new AbortController();
    enter({ view: viewElement('chat'), signal: visit.signal });
    // The drawing stays, while what is bound to this visit's signal ends. A real visit sets up its
    // own.
    visit.abort();
  },
});

function chat(microphone: AskKey): TemplateResult {
  const exchanges = generalChat().exchanges;
  // Several answers may be under way at once; the last one alone gets the id, which must be unique
  // in the page. When none is, no bubble gets it.
  const current = exchanges.filter(({ state }) => state === 'answering').at(-1);
  return html`<p class="chat-head">${aiNote('headline')}</p>
    <div id="kx-chat-msgs" role="group" aria-label="对话" tabindex="0">
      <p class="tip">${TIP}</p>
      ${repeat(exchanges, ({ key }) => key, (exchange) => html`${questionBubble(exchange)}${answerBubble(exchange, exchange === current)}`)}
    </div>
    <div id="kx-chat-quick" class="chip-line">${QUICK.map(({ label, question }) =>
      html`<button type="button" class="chip" data-kx-ask=${question} data-kx-ask-label=${label}>${label}</button>`)}</div>
    <form class="kx-chat-input-row" @submit=${(event: Event) => (void microphone.voice.release(false), submit(event))}>
      <textarea id="kx-chat-input" class="field" rows="1" enterkeyhint="send" autocomplete="off"
        placeholder=${microphone.voice.listening ? '正在聆听，松开结束…' : '问点什么 · 或让 AI 帮你做点事…'} aria-label="问点什么"
        @keydown=${sendsOnEnter(() => field()!.form!.requestSubmit())} @input=${type}></textarea>
      ${microphone.button()}
      <button id="kx-chat-send" class="icon-button primary od-send" aria-label="发送">${icon('up')}</button>
    </form>`;
}

/**
 * Spoken text comes through here too, since the microphone fires an input event after writing.
 */
function type(event: Event): void {
  typed.keep(QUESTION_KEY)(event);
  grow(event.target as HTMLElement);
}

function submit(event: Event): void {
  // Otherwise the browser would send the form itself and load the page anew.
  event.preventDefault();
  const input = field()!;
  const question = input.value.trim();
  if (!question) return;
  input.value = '';
  // Emptying by script fires no input event, so the height and the kept draft have to be brought
  // up to date by hand.
  grow(input);
  typed.forget(QUESTION_KEY);
  void generalChat().ask(question);
}
