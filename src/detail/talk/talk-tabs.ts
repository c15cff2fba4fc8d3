/*
 * Draws the tabs of a recording that holds translated speech, either a conversation or a session
 * of listening. `isListening` tells the two apart and changes a heading and the speakers' names.
 * The summary and question tabs build on parts used for other recordings, while the transcript has
 * bubbles of its own. Whether these show translations only is kept in a variable of the module.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { $, fmtPosition, icon, iconInText, navigateTo, toast, type Recording, type TranscriptSegment } from '../../core';
import { askTab } from '../ask/ask-tab';
import { repaint } from '../shown';
import { cited } from '../summary/cited';
import { entryList } from '../summary/entry-list';
import { listedTodos } from '../summary/todos';
import { traceCard } from '../summary/trace';
import { lazyBlocks } from '../transcript/lazy-blocks';
import './talk.css';

// The tabs of an archived translation: its summary, the conversation in both languages, and questions about it. It has no
// audio; its sentences are read aloud by speech synthesis.

const isListening = ({ metadata }: Recording) => metadata?.source === 'listen';

export function talkSummaryTab(record: Recording): TemplateResult {
  const { summary, decisions = [] } = record;
  const todos = listedTodos(record);
  const none = html`<p class="none">（无）</p>`;
  return html`
    <section class="card kx-zdt-c">
      <h2 class="z-tksnum">AI 摘要 · 核心结论</h2>
      ${summary ? html`<p class="z-para">${cited(record, summary, true)}</p>` : html`<p class="none">纪要生成中或暂无内容</p>`}
    </section>
    ${traceCard(record)}
    <section class="card kx-zdt-c">
      <h2 class="z-tksnum">${isListening(record) ? '内容要点' : '双方共识'}</h2>
      ${decisions.length ? entryList(decisions) : none}
    </section>
    <section class="card kx-zdt-c">
      <h2 class="z-tksnum">
        <button type="button" data-zdt="gototodo" @click=${() => navigateTo('todohub')}>待办跟进 · 待办中心${iconInText('forward')}</button>
      </h2>
      ${todos.length
        ? entryList(
            todos.map(({ owner, due, title }) => `${owner ? `${owner} · ` : ''}${due ? `${due}：` : ''}${title}`),
            nothing,
            todos.map(({ status }) => (status === 'done' ? html`${icon('check')}<span class="visually-hidden">已完成</span>` : icon('ring'))),
          )
        : none}
    </section>
  `;
}

/** The recording that shows translations only. */
let translationsOnly = '';

/** The estimated height of a bubble with one line per language. */
const BUBBLE_HEIGHT = 142;

export function talkTranscriptTab(record: Recording): TemplateResult {
  const { id, segments = [] } = record;
  // One id is remembered, so switching to translations in a second recording ends that view in the
  // first.
  const isTranslationOnly = translationsOnly === id;
  const toggle = () => {
    // Flips the value this drawing was made with. The repaint is needed because nothing watches a
    // plain variable.
    translationsOnly = isTranslationOnly ? '' : id;
    repaint();
  };
  // The guard compares `record.segments` by identity: the blocks are built anew when the array is
  // replaced or the switch changes, but not when a segment is altered in place. Each bubble is a
  // block of its own, drawn through `draw`, with an estimated height.
  return html`
    <div class="z-duohead">
      <span>对话原文 · ${segments.length} 轮</span>
      <button type="button" data-zdt="duonly" aria-pressed=${isTranslationOnly} @click=${toggle}>
        ${isTranslationOnly ? '显示原文' : '仅看译文'}
      </button>
    </div>
    ${segments.length
      ? html`<div class="z-duoflow ${isTranslationOnly ? 'dst-only' : ''}">
          ${guard([record.segments, isTranslationOnly], () =>
          lazyBlocks(
            segments.map((segment, index) => ({
              from: index,
              likelyHeight: BUBBLE_HEIGHT,
              draw: () => bubble(record, segment, index, isTranslationOnly),
            })),
          ),
        )}
        </div>`
      : html`<p class="z-empty">暂无对话原文</p>`}
  `;
}

function bubble(
  record: Recording,
  { dir, speaker, start_sec, text, trans }: TranscriptSegment,
  index: number,
  isTranslationOnly: boolean,
): TemplateResult {
  // When listening, nobody is 'me' and each bubble is named 讲者. In a conversation `dir` decides:
  // 'me' gives 我, and others get their speaker's name, or 对方 if that is missing or "?".
  const isMine = !isListening(record) && dir === 'me';
  const other = speaker && speaker !== '?' ? speaker : '对方';
  const name = isListening(record) ? '讲者' : isMine ? '我' : other;
  // Each button holds the words of its own side, so the original can be read aloud even while only
  // translations are shown.
  const aloud = (words: string, side: 'src' | 'dst', label: string) => html`<button
    type="button"
    data-zdt="ttsplay"
    data-t=${side}
    data-i=${index}
    aria-label="朗读${label}"
    @click=${(event: Event) => readAloud(words, event.currentTarget as HTMLElement)}
  >
    ${icon('speaker')}${label}
  </button>`;
  // A start of 0 still shows its time, because only undefined leaves it out. With translations
  // only, a turn that has none keeps its original text, so the bubble isn't empty.
  return html`<section class="z-bub ${isMine ? 'me' : 'them'}" data-i=${index}>
    <p class="who">${name}${start_sec === undefined ? '' : ` · ${fmtPosition(start_sec)}`}</p>
    ${isTranslationOnly && trans ? nothing : html`<p class="src">${text}</p>`}
    ${trans ? html`<p class="dst">${trans}</p>` : nothing}
    <p class="z-bubops">${text ? aloud(text, 'src', '原文') : nothing}${trans ? aloud(trans, 'dst', '译文') : nothing}</p>
  </section>`;
}

/** Uses the published function, because speech belongs to a later feature. */
function readAloud(text: string, control: HTMLElement): void {
  // Looked up at each tap, so speech works as soon as the function has been published. Before
  // that, the tap shows a message.
  if (window.__odTts) window.__odTts(text, undefined, control);
  else toast('朗读组件未就绪');
}

/**
 * Pairs of the chip's short text and the full question that goes into the field.
 */
const QUESTIONS = [
  ['谈成了什么？', '这场对话谈成了什么？'],
  ['对方最关心什么？', '对方最关心什么？'],
  ['帮我起草跟进邮件', '帮我根据这场对话起草一封跟进邮件'],
] as const;

export function talkAskTab(record: Recording): TemplateResult {
  /** Fills in the question, which can be edited before it is sent. */
  const suggest = (question: string) => {
    // The chips are handed to `askTab` and need a field of this class on the page when tapped.
    const field = $<HTMLTextAreaElement>('.kx-zchat-in')!;
    field.value = question;
    // Setting `value` from code fires no input event. It is sent by hand, so that listeners on the
    // field or above it learn of the new text.
    field.dispatchEvent(new Event('input', { bubbles: true }));
    field.focus();
  };
  const chips = html`<div class="z-talkchips">
    ${QUESTIONS.map(([name, question]) => html`<button
      type="button"
      class="chip"
      data-zdt="talkchip"
      data-q=${question}
      @click=${() => suggest(question)}
    >
      ${name}
    </button>`)}
  </div>`;
  return askTab(record, chips);
}
