import { html, nothing, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { keyed } from 'lit-html/directives/keyed.js';
import { $, App, fmtDur, fmtWhen, icon, iconInText, recordings, toast } from '../../core';
import type { Recording, RecordTodo, RelatedRecord, Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { riskOf } from '../../core/legacy/risk';
import { openActions, openReport } from '../actions/more-sheet';
import { openExport } from '../export/export-record';
import { languageChip } from '../language/language-chip';
import { withTranslatedMinutes } from '../language/apply-translation';
import { playBar } from '../play-bar';
import { saveMetadata } from '../save-metadata';
import { hasAudio } from '../content/minutes';
import { labelOf, speakerName } from '../content/speakers';
import { blockHead } from '../summary/block-head';
import { chaptersCard } from '../summary/chapters';
import { mindMapCard } from '../summary/mind-map';
import { colourOf } from './colours';
import { decisionsIn, todosIn } from './newest-minutes';
import { swipeBetweenRecords } from './swipe';
import './minutes.css';

// Everything about a recording on one long page, with its actions at the top.

export function enter(visit: Visit): void {
  // Keyed by id, so another recording gets new elements. Otherwise a note typed but not saved
  // could stay in the textarea: between two recordings with empty notes the bound value doesn't
  // change, so lit-html wouldn't set it again. Redrawing the same recording leaves the typed text
  // alone for the same reason.
  keepDrawn(
    visit,
    () => (App.activeRecord ? keyed(App.activeRecord.id, page(App.activeRecord)) : nothing),
    'record-changed',
    'detail-changed',
    'playback-changed',
  );
  swipeBetweenRecords(visit);
}

function page(record: Recording): TemplateResult {
  const read = withTranslatedMinutes(record);
  // At most ten topics are shown, and they shrink by 0.025rem with each place: the first has
  // 0.85rem, the fifth 0.75rem and the tenth 0.625rem.
  const { summary, people = [], topics = [] } = read;
  const { related_records = [], user_links = [] } = record.metadata ?? {};
  // Metadata may contain newer minutes, but only in the original language.
  const shown = read === record ? record : { ...read, metadata: undefined };
  const decisions = decisionsIn(shown);
  return html`<div class="phone-summary" data-id=${record.id}>
    <header class="kx-sm-hero">
      <p>${fmtWhen(record.created_at)} · ${fmtDur(record.duration_sec)} · ${record.language || 'zh'}</p>
      <h2>${read.title || '未命名'}</h2>
      ${languageChip(record, 'minutes')} ${actions(record)}
    </header>
    ${hasAudio(record) ? html`<section class="card audio"><p class="note">原始录音 · 可回放</p>${playBar(record)}</section>` : nothing}
    ${chaptersCard(record)} ${mindMapCard(record)}
    ${summary
      ? html`<section class="card">${blockHead('spark', 'AI 摘要')}<p class="z-para">${summary}</p>
          <p class="note">${iconInText('warning')} 转写与摘要由 AI 自动生成，可能存在错误或遗漏，仅供参考，请以原始录音为准。</p></section>`
      : nothing}
    ${guard([record], () => transcriptCard(record))}
    ${decisions.length
      ? html`<section class="card">
          ${blockHead('check', `关键决策 · ${decisions.length} 条`)}${decisions.map((decision, place) => html`<blockquote>
            ${decision}<small>决策 ${String(place + 1).padStart(2, '0')}</small>
          </blockquote>`)}
        </section>`
      : nothing}
    ${board(todosIn(shown))}
    ${people.length
      ? html`<section class="card">${blockHead('person', `参会人 · ${people.length} 人`)}<div class="chips">
          ${people.map((name) => html`<button
            type="button" class="chip" data-drill-person=${name} @click=${() => App._openPersonDrill(name)}>
            <i style="background: ${colourOf(name)}">${[...name.trim()][0] ?? '?'}</i>${name}
          </button>`)}
        </div></section>`
      : nothing}
    ${topics.length
      ? html`<section class="card">${blockHead('topic', '涉及话题')}<p class="chips topics">
        ${topics.slice(0, 10).map((topic, place) => {
          const size = Math.max(0.62, 0.85 - 0.025 * place);
          return html`<span class="chip" style="font-size: ${size}rem; border-color: ${colourOf(topic)}">#${topic}</span>`;
        })}
        </p></section>`
      : nothing}
    ${related_records.length + user_links.length
      ? html`<section class="card">${blockHead('source', '关联录音')}
          ${links('自动关联（向量相似）', related_records.slice(0, 4), ({ score, title }) => [String(score ?? ''), title || '未命名'])}
          ${links('手动关联', user_links, ({ id, note }) => ['手', id, note])}</section>`
      : nothing}
    <section class="card">${blockHead('edit', '我的备注')}
      <textarea class="field" rows="3" aria-label="我的备注" placeholder="写点本次会议外的额外想法…" .value=${record.metadata?.user_note ?? ''}></textarea>
      <button type="button" class="button" data-act="note" @click=${(event: Event) => saveNote(record, event)}>保存备注</button></section>
  </div>`;
}

function actions(record: Recording): TemplateResult {
  // Only a real true counts, so a missing value shows the recording as not pinned.
  const isPinned = record.metadata?.pinned === true;
  // The new state appears at once, even while the list is still being reloaded.
  const pin = () => App.togglePin(record.id).then(() => recordings.refresh(record.id));
  const more = () =>
    openActions({ title: '更多操作', sub: '本条录音' }, [
      ['edit', 'edit', '编辑转写', () => App.editRecord(record)],
      ['report', 'flag', '举报', () => openReport({ ref_id: record.id, title: record.title, scene: 'record' })],
      ['delete', 'trash', '删除', () => App.deleteRecord(record)],
    ]);
  return html`<div class="acts">
    <button type="button" class="button" data-act="pin" aria-pressed=${isPinned} @click=${pin}>
      ${icon('pin')}${isPinned ? '已置顶' : '置顶'}
    </button>
    <button type="button" class="button" data-act="export" @click=${() => openExport(record)}>导出 .md</button>
    <button type="button" class="button" data-act="more" @click=${more}>${icon('more')}更多</button>
  </div>`;
}

function transcriptCard(record: Recording): TemplateResult | typeof nothing {
  // Segments take precedence, and the plain transcript is used only when there are none. The
  // caller wraps this card in guard with the record as its key, so playback events don't build all
  // the lines again. In return, the card changes only when the record object is replaced, not when
  // it is altered in place.
  const { segments = [], transcript } = record;
  if (!segments.length && !transcript) return nothing;
  // One segment with a speaker is enough to put a name before every line. If no segment has one,
  // the names are left out altogether.
  const hasSpeakers = segments.some(({ speaker }) => speaker?.trim());
  const who = (name: string) => html`<b class="chip" style="border-color: ${colourOf(name)}">${name}</b> `;
  return html`<section class="card">${blockHead('document', '逐字转写 · 原文')}
    <div class="words">${
      segments.length
        ? segments.map((segment) => html`<p>${hasSpeakers ? who(speakerName(record, labelOf(segment))) : nothing}${segment.text}</p>`)
        : html`<p class="plain">${transcript}</p>`
    }</div></section>`;
}

const COLUMNS = [
  ['L0', '自动', '自动执行'],
  ['L1', '确认', '执行前确认'],
  ['L2', '重要', '重要需审批'],
] as const;

/** Todos, grouped by the confirmation that they need. */
function board(todos: RecordTodo[]): TemplateResult | typeof nothing {
  if (todos.length === 0) return nothing;
  return html`<section class="card">${blockHead('list', '待办事项 · Kanban')}<div class="board">
    ${COLUMNS.map(([level, badge, name]) => {
      const own = todos.filter((todo) => riskOf(todo) === level);
      return html`<section class=${level}><h3><span class="chip">${badge}</span>${name} ${own.length}</h3>
        ${own.length ? own.map(({ title, owner, due }) => html`<p>
          ${title || '未命名'}${owner ? html`<small>${[owner, due].filter(Boolean).join(' · ')}</small>` : nothing}
        </p>`) : '—'}</section>`;
    })}
  </div></section>`;
}

/**
 * Shared by the automatic and the manual links. The callback returns badge, title and note in this
 * order, and an empty note is left out. Whatever the texts say, the button opens the recording by
 * the id of the entry.
 */
function links(
  heading: string,
  records: RelatedRecord[],
  texts: (record: RelatedRecord) => (string | undefined)[],
): TemplateResult | typeof nothing {
  if (records.length === 0) return nothing;
  return html`<h3>${heading}</h3>${records.map((record) => {
    const [badge, title, note] = texts(record);
    return html`<button type="button" class="link" @click=${() => App.setActive(record.id)}>
      <span class="chip">${badge}</span><span>${title}${note ? html`<small>${note}</small>` : nothing}</span>${icon('forward')}
    </button>`;
  })}`;
}

async function saveNote({ id }: Recording, event: Event): Promise<void> {
  // The typed text is held nowhere but in the textarea, which is looked up next to the clicked
  // button. This has to happen before the first await, because the browser clears currentTarget
  // once the event has been handled.
  const user_note = $<HTMLTextAreaElement>('textarea', (event.currentTarget as HTMLElement).parentElement!)!.value;
  // The update holds just the note and ignores the current metadata, as there is nothing to merge.
  // Both outcomes end in a message, so a failed save doesn't reject, and the text stays in the
  // field for another try.
  await saveMetadata(id, () => ({ user_note })).then(
    () => toast('备注已保存'),
    () => toast('保存失败'),
  );
}
