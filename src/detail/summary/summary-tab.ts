/*
 * Composes the summary tab from its cards. A recording without minutes gets `noMinutesView` and
 * nothing else. Otherwise the cards work with two forms of the recording: `record` as it was
 * passed in, and `read` with its minutes in the display language.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, iconInText, type Recording } from '../../core';
import { languageChip } from '../language/language-chip';
import { withTranslatedMinutes, langOf } from '../language/apply-translation';
import { qualityNote } from '../quality-note';
import { noMinutes } from '../content/minutes';
import { templateOf } from '../content/templates';
import { blockHead } from './block-head';
import { chaptersCard } from './chapters';
import { cited } from './cited';
import { draftsCard } from './drafts';
import { entryList } from './entry-list';
import { mindMapCard } from './mind-map';
import { noMinutesView } from './no-minutes';
import { chooseTemplate } from './template';
import { todosCard } from './todos';
import { traceCard } from './trace';
import './summary.css';

export function summaryTab(record: Recording): TemplateResult {
  const reason = noMinutes(record);
  // Returning here also keeps `mindMapCard` from being called, and so from polling for a map of
  // minutes that don't exist.
  if (reason) return noMinutesView(record, reason);
  // Whether the minutes are translated is later decided by `read !== record`, so an untranslated
  // recording must come back as the same object.
  const read = withTranslatedMinutes(record);
  const overview = overviewCard(record, read);
  return html`
    ${qualityNote(record, 'summary')}
    <div class="z-tplrow">
      <button type="button" class="chip z-tplchip" data-zdt="tpl" @click=${() => chooseTemplate(record)}>
        ${icon('document')}${templateOf(record).name}模板${iconInText('expand')}
      </button>
    </div>
    ${record.metadata?.summary_source === 'realtime_draft'
      ? html`<p class="z-note" data-zdt-draftnote>
          ${icon('edit')}<span><b>初稿</b> · 最终稿到达后自动更新。这份基于录音时的实时转写，可能有错字或漏句。</span>
        </p>`
      : nothing}
    ${overview}
    ${traceCard(record)} ${todosCard(record, read, overview === nothing)} ${draftsCard(record)} ${chaptersCard(record)} ${mindMapCard(record)}
  `;
}

/**
 * The chip goes to the first block that exists: the summary's heading, or the decisions' heading
 * when there is no summary. With neither, the result is `nothing` itself, which the caller
 * compares by identity.
 */
function overviewCard(record: Recording, read: Recording): TemplateResult | typeof nothing {
  const { summary, decisions = [] } = read;
  if (!summary && decisions.length === 0) return nothing;
  const languages = languageChip(record, 'minutes');
  const lang = langOf(record, 'minutes', read !== record);
  return html`<section class="card kx-zdt-c">
    ${summary ? html`${blockHead('spark', '概览', languages)}<p class="z-para" lang=${lang}>${cited(record, summary)}</p>` : nothing}
    ${decisions.length
      ? html`${blockHead('check', '关键决策', summary ? undefined : languages)}${entryList(decisions, lang)}`
      : nothing}
  </section>`;
}
