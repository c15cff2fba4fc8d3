/*
 * Draws the screen of saved translations. One list serves all visits, so its filter and its rows
 * outlast the screen: `enter` paints what the list has, then `show` loads anew and calls `paint`
 * whenever the list changes.
 */
import { html, render } from 'lit-html';
import { navigateBack, navigateTo, timeOf, type Visit } from '../../core';
import { byDay } from '../../core/lists/by-day';
import { screenHead } from '../../core/ui/screen-head';
import type { TranslateSession } from '../sessions/session';
import { listState, SessionList } from '../sessions/session-list';
import './records.css';

const list = new SessionList();

/** Opens a saved translation over this screen, to which the way back leads. */
export function openFound(session: TranslateSession): void {
  navigateTo('talk-records');
  list.open(session);
}

/** All saved translations by day. */
export function enter(visit: Visit): void {
  const { view, signal } = visit;
  function paint(): void {
    // A request may end after the visit, when the view can belong to another screen.
    if (signal.aborted) return;
    const { items, isCut } = list;
    // With 50 loaded sessions the list counts as cut and reads 最近 50 条; 12 give 共 12 条. After a
    // failure the count is empty, as `listState` explains it below.
    const count = items ? `${isCut ? '最近' : '共'} ${items.length} 条` : list.failed ? '' : '加载中…';
    render(
      html`<div id="od-talk-records-root" class="od-scr">
        ${screenHead({ title: '翻译记录', sub: html`<span id="od-rc-count">${count}</span>`, back: () => navigateBack('talk') })}
        ${list.filters()}
        <div id="od-rc-list" class="od-scroll od-lib">
          ${listState(list, '暂无记录')}
          ${items?.length
            ? html`<div class="od-sessions">${byDay(items, timeOf).map(
                ({ name, entries }) => html`<section><h3 class="od-lib-sec">${name}</h3>${list.rows(entries)}</section>`,
              )}</div>
                <p class="od-foot">· ${isCut ? '仅显示最近的记录' : '没有更多了'} ·</p>`
            : ''}
        </div>
      </div>`,
      view,
    );
  }
  paint();
  list.show(paint, visit);
}
