import { html, nothing, type TemplateResult } from 'lit-html';
import { App, fmtDur, fmtTime, fmtWeekday, icon, iconInText, navigateTo, parseTime } from '../../core';
import type { IconName, Recording, Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { segments } from '../../core/ui/segments';
import { loadItem, saveItem } from '../../net';
import { cardStack, deal } from './card-stack';
import { decisionsIn, todosIn } from './newest-minutes';
import { newestFirst } from './swipe';
import './list.css';

// The minutes of all recordings, newest first, as a list or as cards.

const SHOWN_AS = 'kx7.summary.view';
const VIEWS = [['list', '列表'], ['cards', '卡片']] as const;

export function enter(visit: Visit): void {
  const choose = (view: string) => {
    // Must come before draw, which takes the view from storage and would otherwise show the
    // previous one.
    saveItem(SHOWN_AS, view);
    deal();
    draw();
  };
  // The type is written out because the callback refers to draw itself, from which TypeScript
  // can't infer a type.
  const draw: () => void = keepDrawn(
    visit,
    () => {
      const records = newestFirst();
      // Anything other than 'cards', including no stored choice, gives the list.
      const view = loadItem(SHOWN_AS) === 'cards' ? 'cards' : 'list';
      return html`<header class="kx-sum-list-h">
        <button type="button" class="icon-button kx-sum-back" aria-label="返回录音" @click=${() => navigateTo('rec')}>${icon('back')}</button>
        <h2 class="lab">所有纪要 <span class="cnt">${records.length} 段</span></h2>
        <span class="kx7-view-toggle">${segments('显示为', VIEWS, view, choose)}</span>
      </header>
      ${view === 'cards' ? cardStack(records, () => draw()) : records.length ? html`<div class="card kx-sum-rows">
        ${records.map(row)}
      </div>` : html`<p class="state">还没有录音 · 回"录音"tab 录一段即可生成纪要</p>`}`;
  }, 'records-changed');
}

function row(record: Recording): TemplateResult {
  const { id, title, created_at, duration_sec, metadata, people = [], summary } = record;
  const made = parseTime(created_at);
  // A date that can't be parsed leaves the time blank instead of failing the row.
  const when = made ? `${fmtWeekday(made)} ${fmtTime(made)}` : '';
  const count = (name: IconName, { length }: unknown[], label: string) =>
    length ? html`<span aria-label="${label} ${length}">${iconInText(name)}${length}</span>` : nothing;
  return html`<button type="button" class="kx-sum-row" data-rec-id=${id} @click=${() => App.setActive(id)}>
    <span class="r-top">${metadata?.pinned ? iconInText('pin') : nothing}<b>${title || '未命名'}</b><small>${when}</small></span>
    <small class="r-meta">
      ${fmtDur(duration_sec)} ${count('document', decisionsIn(record), '决策')} ${count('check', todosIn(record), '待办')}
      ${count('person', people, '参会人')}
    </small>
    ${summary ? html`<span class="r-excerpt">${summary}</span>` : nothing}
  </button>`;
}
