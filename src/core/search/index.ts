/*
 * Runs the search overlay: what is typed waits for a pause, then goes to the services, and the
 * view that fits the outcome is painted into the results box. All state of a search lives in the
 * closure of openSearch and ends with the overlay's signal; only isOpen is shared by the module.
 * Each search takes a new turn, and answers that belong to an older turn are dropped.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { App } from '../app';
import { $ } from '../dom';
import { latest } from '../latest';
import { icon } from '../ui/icons';
import { LAYER, openOverlay } from '../ui/overlay';
import { openTarget } from './open-target';
import { forget, forgetAll, recentSearches, remember } from './recent';
import { sections, type Target } from './results';
import './search.css';
import { askService } from './sources';
import * as views from './views';

const TYPING_PAUSE_MS = 220;

let isOpen = false;

/** One search through everything that the user has. */
export function openSearch(): void {
  if (isOpen) return;
  isOpen = true;
  const { element, close, signal } = openOverlay({ name: 'search', layer: LAYER.sheet, label: '全局搜索', onClose: () => (isOpen = false) });
  element.id = 'kx-gsearch-host';
  const searching = latest();
  let typing = 0;
  signal.addEventListener('abort', () => clearTimeout(typing));

  // The overlay closes first, so the target's view doesn't open underneath it.
  const open = (target: Target) => {
    close();
    void openTarget(target);
  };

  async function search(query: string): Promise<void> {
    // A search may also start from a recent query or a retry; a pause still running would then
    // start a second one.
    clearTimeout(typing);
    // The turn is taken even for an empty query, otherwise a late answer would paint over the
    // recent searches.
    const isNewest = searching.begin();
    if (!query) return paint(recent());
    remember(query);
    if (!navigator.onLine) return paint(views.foundOffline(query, App.records, open));
    paint(views.searching());
    const answers = await askService(query);
    if (!isNewest() || signal.aborted) return;
    // Loaded recordings are searched too, so there can be results when no source answered. Without
    // any, an empty list still counts as an answer, as it is truthy; only when all five are
    // undefined has the search failed.
    const found = sections(query, App.records, answers);
    if (found.length > 0) paint(views.found(found, open));
    else if (Object.values(answers).some(Boolean)) paint(views.nothingFound(query));
    else paint(views.failed(query, () => void search(query)));
  }

  const recent = () =>
    views.recent(recentSearches(), {
      search: (query) => {
        // Setting the value from code fires no input event, hence the direct call below.
        input.value = query;
        void search(query);
      },
      forget: (query) => without(() => forget(query)),
      forgetAll: () => without(forgetAll),
    });
  const without = (change: () => void) => {
    change();
    paint(recent());
    // The control that had the focus is gone.
    input.focus();
  };

  // Also handles compositionend, whose event has no isComposing, so the finished word starts the
  // pause.
  const waitForPause = ({ isComposing }: InputEvent) => {
    clearTimeout(typing);
    // Letters that are still becoming a Chinese word are no query.
    if (!isComposing) typing = window.setTimeout(() => void search(input.value.trim()), TYPING_PAUSE_MS);
  };
  const openFirst = ({ key, isComposing }: KeyboardEvent) => {
    if (key === 'Enter' && !isComposing) $('.kx-gsearch-item', element)?.click();
  };
  render(
    html`<div class="kx-gsearch-panel">
      <div class="kx-gsearch-head">
        ${icon('search')}
        <input id="kx-gsearch-input" type="search" enterkeyhint="search" autocomplete="off" aria-label="搜索"
          placeholder="搜索录音 / 翻译 / 待办 / 产出 / 人物…" @input=${waitForPause} @compositionend=${waitForPause} @keydown=${openFirst} />
        <button type="button" data-act="close" aria-label="关闭搜索" @click=${close}>ESC</button>
      </div>
      <div id="kx-gsearch-results"></div>
    </div>`,
    element,
  );
  const input = $<HTMLInputElement>('#kx-gsearch-input', element)!;
  const results = $('#kx-gsearch-results', element)!;
  const paint = (view: TemplateResult) => void render(view, results);

  addEventListener('online', () => input.value.trim() && void search(input.value.trim()), { signal });
  paint(recent());
  input.focus();
}
