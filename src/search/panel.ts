/*
 * Shows the search overlay and turns typing into searches. Input starts a timer, whose end calls
 * `search`; this has `gather` ask the sources and paints each set of findings through `views`.
 * `shownQuery` and `areWhole` describe what is on screen: Enter uses the first to choose between
 * opening a result and searching, and the return of the network uses the second to decide whether
 * to search again.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { $, announce, icon, latest, LAYER, openOverlay } from '../core';
import { isForInputMethod } from '../core/ui/input-method';
import { PAUSE_IN_WORD_MS } from '../core/ui/pause-in-word';
import { gather } from './gather';
import type { ResultKind, ResultRow } from './kinds';
import { forget, forgetAll, recentSearches, remember } from './recent';
import { loadedRows } from './recordings';
import '../core/ui/bare-input.css';
import '../core/ui/search-row.css';
import './search.css';
import * as views from './views';

const TYPING_PAUSE_MS = 220;
/** Rows drawn at first. A single letter has thousands of results, so others are drawn as they are scrolled to. */
const ROWS = 60;

/**
 * Shared by all calls, so that a second shortcut or click doesn't stack another panel. `onClose`
 * resets it.
 */
let isOpen = false;

export function openSearch(kinds: ResultKind[]): void {
  if (isOpen) return;
  isOpen = true;
  const { element, close, signal } = openOverlay({ name: 'search', layer: LAYER.sheet, label: '全局搜索', onClose: () => (isOpen = false) });
  element.id = 'kx-gsearch-host';
  const searching = latest();
  let typing = 0;
  /** The query of the displayed results. */
  let shownQuery = '';
  /** All sources have answered: the displayed results are complete. */
  let areWhole = true;
  // Otherwise a search still waiting for its pause would start after the panel has closed.
  signal.addEventListener('abort', () => clearTimeout(typing));

  const open = ({ open }: ResultRow) => {
    close();
    open?.();
  };

  function search(query: string): void {
    clearTimeout(typing);
    const isNewest = searching.begin();
    shownQuery = query;
    // An empty query needs no sources, so its list counts as complete. Offline results and failed
    // sources leave this false, which makes the `online` listener search again.
    areWhole = !query;
    if (!query) return paint(recent());
    remember(query);
    if (!navigator.onLine) return paint(views.foundOffline(loadedRows(query), open));
    paint(views.searching());
    let most = ROWS;
    void gather(query, kinds, ({ sections, waiting, failed }) => {
      // Replies to an earlier query may arrive after those to a newer one and must not replace
      // them.
      if (!isNewest() || signal.aborted) return;
      areWhole = waiting + failed === 0;
      const count = sections.flatMap(({ rows }) => rows).length;
      if (waiting === 0) announce(count > 0 ? `找到 ${count} 条` : failed < kinds.length ? `没有找到“${query}”` : '搜索不可用');
      // `most` belongs to the search, not to one reply, so rows already scrolled to stay drawn
      // when a slow source answers. With 150 rows, it grows from 60 to 120 to 180 and then stops.
      const show = () => paint(views.found(sections, most, waiting > 0, open), () => {
        if (most >= count) return;
        most += ROWS;
        show();
      });
      if (sections.length > 0) show();
      else if (waiting > 0) return;
      else if (failed < kinds.length) paint(views.nothingFound(query));
      else paint(views.failed(query, () => search(query)));
    });
  }

  const recent = () =>
    views.recent(recentSearches(), {
      search: (query) => {
        input.value = query;
        search(query);
      },
      forget: (query) => without(() => forget(query)),
      forgetAll: () => without(forgetAll),
    });
  const without = (change: () => void) => {
    change();
    paint(recent());
    // The focused button has disappeared.
    input.focus();
  };

  const clear = () => {
    input.value = '';
    search('');
    input.focus();
  };
  const typed = () => input.value.trim();
  // Runs on `compositionend` too. That event has no `isComposing`, so a finished word gets the
  // short pause.
  const waitForPause = ({ isComposing }: InputEvent) => {
    clearTimeout(typing);
    typing = window.setTimeout(() => search(typed()), isComposing ? PAUSE_IN_WORD_MS : TYPING_PAUSE_MS);
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isForInputMethod(event)) return;
    // Recent searches have the same class, so Enter in an empty field repeats the newest one.
    if (typed() === shownQuery) $('.kx-gsearch-item', element)?.click();
    else search(typed());
  };
  render(
    html`<div class="kx-gsearch-panel">
      <div class="kx-gsearch-head search-row">
        <label class="search-box">
          ${icon('search')}
          <input id="kx-gsearch-input" class="bare-input" type="search" enterkeyhint="search" autocomplete="off" aria-label="搜索"
            placeholder="搜索录音 / 翻译 / 待办 / 产出 / 人物…" @input=${waitForPause} @compositionend=${waitForPause} @keydown=${onKey} />
          <button type="button" class="icon-button" aria-label="清除" @click=${clear}>${icon('close')}</button>
        </label>
        <button type="button" class="button quiet" data-act="close" @click=${close}>取消<kbd>ESC</kbd></button>
      </div>
      <div id="kx-gsearch-results"></div>
    </div>`,
    element,
  );
  // The functions above use `input`, `results` and `paint`, so none of them may run before these
  // are set.
  const input = $<HTMLInputElement>('#kx-gsearch-input', element)!;
  const results = $('#kx-gsearch-results', element)!;
  /** `more`: draws further rows when the end comes near. */
  const paint = (view: TemplateResult, more?: () => void) => {
    render(view, results);
    // Assigned rather than added, so each view replaces the handler of the last. With a box 500
    // pixels high, more rows are drawn once less than 1500 remain from the top of the visible
    // part.
    results.onscroll = () => results.scrollHeight - results.scrollTop < 3 * results.clientHeight && more?.();
  };

  addEventListener('online', () => areWhole || search(typed()), { signal });
  paint(recent());
  input.focus();
}
