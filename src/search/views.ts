/*
 * Builds the templates that the panel paints into its results box, one for each state of a search.
 * The functions keep no state and get their actions as arguments, so the panel decides what a
 * click does. Both `found` and `foundOffline` draw their rows through `section`, and the short
 * messages share `tip`.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon } from '../core';
import type { Section } from './gather';
import type { ResultRow } from './kinds';

// The contents of the results box.

type Open = (row: ResultRow) => void;

/**
 * `kind` is an additional class; by default there is none.
 */
function tip(content: unknown, kind = ''): TemplateResult {
  return html`<p class="kx-gsearch-tip ${kind}">${content}</p>`;
}

export const searching = () => tip('搜索中…');

export const nothingFound = (query: string) =>
  tip(html`<strong>没有找到“${query}”</strong>试试更短的关键词，或清空后重新搜索`, 'kx-gsearch-empty');

/**
 * The whole message is the button, so a tap anywhere on it repeats the search.
 */
export const failed = (query: string, retry: () => void) =>
  html`<button type="button" class="kx-gsearch-tip kx-gsearch-fail" @click=${retry}>
    <strong>搜索不可用</strong>关键词“${query}”已保留，点击重试
  </button>`;

/** The first `most` rows of the results. */
export function found(sections: Section[], most: number, isUnfinished: boolean, open: Open): TemplateResult {
  // The limit is shared by all sections in their order. With 60 to draw and sections of 50 and 30
  // rows, the second gets 10, but its heading still says 30. At 0, later sections are left out,
  // and so is the note that the search goes on, since rows are still missing above it.
  let left = most;
  return html`${sections.map(({ type, heading, rows }) => {
    const drawn = rows.slice(0, left);
    left -= drawn.length;
    return drawn.length > 0 ? section(type, `${heading} (${rows.length})`, drawn, open) : nothing;
  })}${isUnfinished && left > 0 ? searching() : nothing}`;
}

export function foundOffline(rows: ResultRow[], open: Open): TemplateResult {
  if (rows.length === 0) return tip('当前离线 · 本机已有内容中没有匹配，联网后将自动补全');
  return html`${section('record', `本机结果 (${rows.length}) · 离线`, rows, open)}${tip('联网后自动合并云端结果')}`;
}

/**
 * A row without `open` becomes plain text. It lacks the class `kx-gsearch-item`, by which the
 * panel finds the first result for Enter, so that row is passed over.
 */
function section(type: string, heading: string, rows: ResultRow[], open: Open): TemplateResult {
  return html`<section class="kx-gsearch-section">
    <h2 class="kx-gsearch-h">${heading}</h2>
    <div class="kx-gsearch-rows">${rows.map((row) => {
      const content = html`<span class="kx-gsearch-it-title">${row.title}</span><span class="kx-gsearch-it-sub">${row.sub}</span>`;
      return row.open
        ? html`<button type="button" class="kx-gsearch-row kx-gsearch-item" data-type=${type} @click=${() => open(row)}>${content}</button>`
        : html`<div class="kx-gsearch-row">${content}</div>`;
    })}</div>
  </section>`;
}

interface RecentActions {
  search(query: string): void;
  forget(query: string): void;
  forgetAll(): void;
}

/**
 * Choosing a query and deleting it are separate buttons side by side, so deleting doesn't also
 * start a search.
 */
export function recent(queries: string[], { search, forget, forgetAll }: RecentActions): TemplateResult {
  if (queries.length === 0) return tip('输入关键词开始检索');
  return html`<section class="kx-gsearch-section">
    <h2 class="kx-gsearch-h">最近搜索<button type="button" @click=${forgetAll}>清空</button></h2>
    <div class="kx-gsearch-rows">${queries.map(
      (query) => html`<div class="kx-gsearch-recent">
        <button type="button" class="kx-gsearch-item" @click=${() => search(query)}>${icon('clock')}<span>${query}</span></button>
        <button type="button" class="icon-button" aria-label="删除这条搜索记录" @click=${() => forget(query)}>${icon('close')}</button>
      </div>`,
    )}</div>
  </section>`;
}
