/*
 * Builds the templates for each state of the search results box: recent queries, waiting, results,
 * offline results, nothing found and failure. They keep no state; whatever a tap does comes in as
 * a callback from openSearch. Results from the service and from the device share one section
 * template, so their rows look and behave alike.
 */
import { html, type TemplateResult } from 'lit-html';
import type { Recording } from '../records';
import { icon } from '../ui/icons';
import { localRow, matchingRecords, type Row, type Section, type Target } from './results';

// What the results box can hold.

type Open = (target: Target) => void;

/**
 * The status role lets screen readers announce the text without moving the focus from the input.
 */
export function tip(content: unknown, kind = ''): TemplateResult {
  return html`<p class="kx-gsearch-tip ${kind}" role="status">${content}</p>`;
}

export const searching = () => tip('搜索中…');

export const nothingFound = (query: string) =>
  tip(html`<strong>没有找到“${query}”</strong>试试更短的关键词，或清空后重新搜索`, 'kx-gsearch-empty');

/**
 * The whole message is the button, and retry repeats the query it was made for, whatever the input
 * holds by then.
 */
export const failed = (query: string, retry: () => void) =>
  html`<button type="button" class="kx-gsearch-tip kx-gsearch-fail" @click=${retry}>
    <strong>搜索不可用</strong>关键词“${query}”已保留，点击重试
  </button>`;

/**
 * The number counts the rows listed, after sections has limited them.
 */
export const found = (sections: Section[], open: Open) =>
  html`${sections.map(({ name, rows }) => section(`${name} (${rows.length})`, rows, open))}`;

/**
 * Rows get no remark about their origin, as the heading already gives it. Both tips count on the
 * online listener in openSearch, which repeats the query.
 */
export function foundOffline(query: string, records: Recording[], open: Open): TemplateResult {
  const rows = matchingRecords(records, query).map((record) => localRow(record, query));
  if (rows.length === 0) return tip('当前离线 · 本机已有内容中没有匹配，联网后将自动补全');
  return html`${section(`本机结果 (${rows.length}) · 离线`, rows, open)}${tip('联网后自动合并云端结果')}`;
}

function section(heading: string, rows: Row[], open: Open): TemplateResult {
  // The class kx-gsearch-item marks what Enter can open: openSearch clicks the first one. A row
  // without a target must not have it.
  return html`<section class="kx-gsearch-section">
    <h2 class="kx-gsearch-h">${heading}</h2>
    ${rows.map(({ target, title, sub }) => {
      const content = html`<span class="kx-gsearch-it-title">${title}</span><span class="kx-gsearch-it-sub">${sub}</span>`;
      // A todo that belongs to no recording has nothing to open.
      return target.type === 'todo' && !target.id
        ? html`<div class="kx-gsearch-row">${content}</div>`
        : html`<button type="button" class="kx-gsearch-row kx-gsearch-item" data-type=${target.type} @click=${() => open(target)}>${content}</button>`;
    })}
  </section>`;
}

interface RecentActions {
  search(query: string): void;
  forget(query: string): void;
  forgetAll(): void;
}

/**
 * These query buttons carry kx-gsearch-item too, so Enter in an empty input repeats the query
 * listed first.
 */
export function recent(queries: string[], { search, forget, forgetAll }: RecentActions): TemplateResult {
  if (queries.length === 0) return tip('输入关键词开始检索');
  return html`<section class="kx-gsearch-section">
    <h2 class="kx-gsearch-h">最近搜索<button type="button" @click=${forgetAll}>清空</button></h2>
    ${queries.map(
      (query) => html`<div class="kx-gsearch-recent">
        <button type="button" class="kx-gsearch-item" @click=${() => search(query)}>${icon('clock')}<span>${query}</span></button>
        <button type="button" class="icon-button" aria-label="删除这条搜索记录" @click=${() => forget(query)}>${icon('close')}</button>
      </div>`,
    )}
  </section>`;
}
