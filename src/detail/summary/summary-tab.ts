import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type Recording } from '../../core';
import { qualityNote } from '../quality-note';
import { noMinutes, sentencesOf, templateOf, textOf } from '../says/minutes';
import { blockHead } from './block-head';
import { chaptersCard } from './chapters';
import { mindMapCard } from './mind-map';
import { noMinutesView } from './no-minutes';
import { chooseTemplate } from './template';
import { todosCard } from './todos';
import { trace, traceCard } from './trace';
import './summary.css';

export function summaryTab(record: Recording): TemplateResult {
  const reason = noMinutes(record);
  if (reason) return noMinutesView(record, reason);
  return html`
    ${qualityNote(record, 'summary')}
    ${window.__odTplSheet
      ? html`<div class="z-tplrow">
          <button type="button" class="chip z-tplchip" data-zdt="tpl" @click=${() => chooseTemplate(record)}>${icon('document')}${templateOf(record).name}模板 ▾</button>
        </div>`
      : nothing}
    ${record.metadata?.summary_source === 'realtime_draft'
      ? html`<p class="z-note" data-zdt-draftnote>
          ${icon('edit')}<span><b>初稿</b> · 最终稿到达后自动更新。这份基于录音时的实时转写，可能有错字或漏句。</span>
        </p>`
      : nothing}
    ${overviewCard(record)} ${traceCard(record)} ${todosCard(record)} ${chaptersCard(record)} ${mindMapCard(record)}
  `;
}

function overviewCard(record: Recording): TemplateResult | typeof nothing {
  const { summary, decisions = [] } = record;
  if (!summary && decisions.length === 0) return nothing;
  return html`<section class="card kx-zdt-c">
    ${summary ? html`${blockHead('spark', '概览')}<p class="z-para">${cited(record, summary)}</p>` : nothing}
    ${decisions.length
      ? html`${blockHead('check', '关键决策')}
          <ol class="decisions">
            ${decisions.map((decision, index) => html`<li class="z-nli"><span class="z-nn">${index + 1}</span><span class="z-nlt">${textOf(decision)}</span></li>`)}
          </ol>`
      : nothing}
  </section>`;
}

/** Behind each sentence a mark leads to the place in the recording that it came from. */
function cited(record: Recording, summary: string): TemplateResult[] {
  return sentencesOf(summary).map(({ text, startsLine, traceable }, index) => {
    const start = startsLine ? html`<span class="z-gap"></span>` : nothing;
    if (!traceable) return html`${start}${text}`;
    // The mark stays on the line of the sentence's last character.
    const [, most, last] = /^(.*)(.)$/su.exec(text)!;
    return html`${start}${most}<span class="z-end">${last}<button type="button" class="z-cite ${/[。！？]/.test(last!) ? 'close' : ''}" data-zdt="cite" data-ci=${index} title="查看原文" aria-label="查看原文" @click=${(event: Event) => trace(record, text.trim(), event.currentTarget as HTMLElement)}>↩</button></span>`;
  });
}
