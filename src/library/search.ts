/*
 * Runs the search that is laid over the library list. openSearch puts a Search into the screen's
 * state; typed text then passes through a timer to `run`, which fills a PagedList from the service
 * or from loaded recordings, and `view` draws whichever list is current. Replacing `list` is what
 * retires an older search, since a list paints only while it is the current one. Two abort
 * controllers hold the listeners: one for the life of the search, one for each stay on the list's
 * screen. `close` ends both and restores the scroll position.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, activeView, closesOnBack, icon, on } from '../core';
import { markedText } from '../core/text/marked-text';
import { matches } from '../core/records/matches';
import { recordName } from '../core/records/name';
import { isForInputMethod } from '../core/ui/input-method';
import { PAUSE_IN_WORD_MS } from '../core/ui/pause-in-word';
import { steadyTaps } from '../core/ui/steady-taps';
import { told } from '../core/ui/told';
import { userSignal } from '../net';
import { browse, footer, paint, retrying, sectionHead, skeleton, update } from './list-screen';
import { PAGE_SIZE, PagedList } from './paged-list';
import { closeRow } from './row-gestures';
import { recordRow } from './rows';
import { snippetOf } from './snippet';
import '../core/ui/bare-input.css';
import '../core/ui/search-row.css';
import './search.css';

/**
 * Each input restarts this pause: with 100 ms between the keys, "ab" leads to one search, 300 ms
 * after the "b".
 */
const PAUSE_IN_TYPING_MS = 300;

/** Searches on the service, or without a network among the loaded recordings. */
export class Search {
  list: PagedList | null = null;
  /** The results come from this device alone. */
  private local = false;
  /**
   * Kept untrimmed, because `view` writes it back into the field and would otherwise swallow a
   * space just typed. `run` trims its own copy.
   */
  private typed = '';
  private timer = 0;
  private keepSteady?: ReturnType<typeof steadyTaps>;

  /**
   * Aborted once, in `close`. This removes the listeners of the constructor and keeps followBack
   * from registering again.
   */
  private readonly scope = new AbortController();
  private onScreen = new AbortController();

  /**
   * `returnTo` is the list's scroll position before the search opened. The direct call of
   * followBack covers the screen that is open now, the event covers later returns to it.
   */
  constructor(private readonly returnTo: number) {
    this.followBack();
    on('view-entered', () => this.followBack(), this.scope.signal);
    userSignal().addEventListener('abort', this.close, { signal: this.scope.signal });
  }

  /** The back key closes the search, except on the screen of a found recording. */
  private followBack(): void {
    // Aborting first prevents a second back handler when the same screen is entered again. On
    // another screen none is registered, so the back key is left to that screen.
    this.onScreen.abort();
    if (this.scope.signal.aborted || activeView() !== 'rec') return;
    this.onScreen = new AbortController();
    closesOnBack(this.close, this.onScreen.signal);
  }

  /** A new list for each search, so that a late reply to an older one changes nothing on screen. */
  private listOf(query: string): PagedList {
    const list = new PagedList(() => {
      // Also silences the list that `refresh` is still loading, until that one becomes current.
      if (this.list !== list) return;
      paint();
      // Ignores taps for a moment when other results take the place of the first ones.
      const card = $('.kx-rl-found .kx-rl-card');
      // Only the ids of the first page count, so loading further pages below doesn't pass for
      // other results.
      const finds = list.records.slice(0, PAGE_SIZE).map(({ id }) => id).join();
      if (card && finds) (this.keepSteady ??= steadyTaps(finds))(card, finds);
    }, query);
    return list;
  }

  private async run(): Promise<void> {
    // Submitting may come before the timer has fired, which would then run the same search twice.
    clearTimeout(this.timer);
    const query = this.typed.trim();
    if (!query) return;
    closeRow();
    const list = this.listOf(query);
    // Has to be set before the list loads or shows anything, because the callback in listOf
    // ignores a list that isn't current.
    this.list = list;
    this.local = !navigator.onLine;
    scrollTo(0);
    if (!this.local) return list.loadMore();
    list.showLocal(browse.records.filter((record) => matches(record, query)));
    paint();
  }

  /** Refreshes the first page of results. Later pages stay, and nothing changes until the reply has arrived. */
  refresh = async (): Promise<void> => {
    const shown = this.list;
    // Local results are always up to date.
    if (!shown || this.local) return;
    const list = this.listOf(shown.query!);
    await list.loadMore();
    // The user may have searched for something else or cleared the field during the request. After
    // a failure the old results stay.
    if (this.list !== shown || list.failed) return;
    const { records: first, ended } = list;
    // Continues after the last record of the new page. With a, b, c, d shown and x, a, b arriving,
    // c and d are kept, giving x, a, b, c, d. If that last record wasn't shown before, indexOf
    // gives -1 and all shown records are candidates, less those in the new page. If the new page
    // is the end, nothing follows it. Records are compared by identity.
    const behind = ended ? [] : shown.records.slice(shown.records.indexOf(first.at(-1)!) + 1);
    this.list = list;
    list.replace([...first, ...behind.filter((record) => !first.includes(record))]);
  };

  /** Called when the network is back. */
  async online(): Promise<void> {
    // Results that came from the service without a failure need nothing. Otherwise the same list
    // goes on loading, and `ended` is cleared so that it no longer counts as complete.
    if (!this.list || !(this.local || this.list.failed)) return;
    this.local = false;
    this.list.ended = false;
    await this.list.loadMore();
  }

  private type(text: string, isComposing = false): void {
    this.typed = text;
    clearTimeout(this.timer);
    // Text still being composed in an input method waits for a pause of its own. The
    // compositionend handler calls this again without the flag, which starts the normal pause.
    // Until the timer fires, earlier results stay visible.
    if (text.trim()) this.timer = window.setTimeout(() => void this.run(), isComposing ? PAUSE_IN_WORD_MS : PAUSE_IN_TYPING_MS);
    else this.list = null;
    paint();
  }

  private clear = () => {
    this.type('');
    input().focus();
  };

  private submit = (event: Event) => {
    // Without this the browser would submit the form and load a page.
    event.preventDefault();
    input().blur();
    void this.run();
  };

  close = () => {
    this.scope.abort();
    this.onScreen.abort();
    clearTimeout(this.timer);
    closeRow();
    // The search must be gone before the next two steps: the scroll position belongs to the list
    // beneath, and focus returns to its search button without scrolling it again.
    update({ search: null });
    scrollTo(this.returnTo);
    $('.kx-rl-find')!.focus({ preventScroll: true });
  };

  private onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || isForInputMethod(event)) return;
    event.preventDefault();
    this.close();
  };

  view(): TemplateResult {
    return html`<div class="kx-rl-found" data-kx-overlay="reclib-search" .__kxClose=${this.close} @keydown=${this.onKey}>
      <form class="kx-rl-search search-row" role="search" @submit=${this.submit}>
        <label class="kx-rl-sbox search-box ${this.typed ? 'has' : ''}">
          ${icon('search')}
          <input
            class="bare-input"
            type="search"
            enterkeyhint="search"
            autocomplete="off"
            placeholder="搜标题 / 内容 / 人物 / 标签"
            aria-label="搜索录音"
            .value=${this.typed}
            @input=${(event: InputEvent) => this.type(input().value, event.isComposing)}
            @compositionend=${() => this.type(input().value)}
          />
          <button type="button" class="icon-button kx-rl-sclr" aria-label="清除" @click=${this.clear}>${icon('close')}</button>
        </label>
        <button type="button" class="button quiet kx-rl-scancel" @click=${this.close}>取消</button>
      </form>
      <p class="visually-hidden">${told(this.summary())}</p>
      ${this.list ? this.results(this.list) : nothing}
    </div>`;
  }

  /**
   * Spoken by screen readers. With 20 records and more to come it says "找到 20+ 段"; while the first
   * page is loading it is empty.
   */
  private summary(): string {
    const { list } = this;
    if (!list) return '';
    const found = list.records.length;
    if (found) return `找到 ${found}${list.ended ? '' : '+'} 段`;
    return list.failed ? '搜索不可用' : list.ended ? '无匹配' : '';
  }

  private results(list: PagedList): TemplateResult {
    const query = list.query!;
    const { records } = list;
    const busy = retrying();
    const marked = (text: string) => markedText(text, query);
    // Records are checked before `failed`, so a failure on a later page keeps the results already
    // found and is left to the footer.
    if (records.length > 0) {
      return html`${sectionHead('搜索结果', `${records.length}${list.ended ? '' : '+'}`)}
        <div class="kx-rl-card">
          ${repeat(records, ({ id }) => id, (record) =>
            recordRow(record, { busy: busy.has(record.id), title: marked(recordName(record)), snippet: marked(snippetOf(record, query)) }))}
        </div>
        ${footer(list, this.local ? '离线 · 仅显示本机已有内容' : undefined)}`;
    }
    if (list.failed) {
      return html`<div class="state kx-rl-empty">
        ${icon('warning')}
        <strong>搜索不可用</strong>
        <span>关键词已保留，联网后可直接重试</span>
        <button type="button" class="button primary" data-retry="1" @click=${() => list.loadMore()}>重试</button>
      </div>`;
    }
    // Neither records, failure nor end means that the first page is still on its way.
    if (!list.ended) return skeleton(2);
    return html`<div class="state kx-rl-empty">
      ${icon('search')}
      <strong>没有找到相关录音</strong>
      <span>试试录音标题、人物或转写中的其他关键词。</span>
      <button type="button" class="button primary" data-search-clear="1" @click=${this.clear}>清除搜索</button>
      ${this.local ? html`<span class="kx-rl-foot">离线 · 仅显示本机已有内容</span>` : nothing}
    </div>`;
  }
}

const input = () => $<HTMLInputElement>('.kx-rl-sbox input')!;
const scrollTo = (top: number) => void ($('.phone-rec-list')!.scrollTop = top);

export function openSearch(): void {
  closeRow();
  // Read before the search is drawn, because scrollTo(0) below overwrites it.
  const { scrollTop } = $('.phone-rec-list')!;
  // `update` has to draw before it returns, since input() expects the field to exist right after.
  update({ search: new Search(scrollTop) });
  scrollTo(0);
  input().focus();
}
