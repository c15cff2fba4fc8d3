/*
 * Draws the memory screen: a graph of people and topics, and below it a list of people. The
 * content comes from briefing.now, while the local state tells only how the latest load went, so
 * people and topics already known stay visible during a reload or after a failed one. The screen
 * repaints when the briefing changes and when a new day begins. Returning to it retries a failed
 * load, or else refreshes the briefing.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { briefing, type Briefing, type PersonStat } from '../assistant';
import { App, fmtDate, icon, navigateTo, on, whenDefined, type Visit } from '../core';
import { onReturn } from '../core/moments/on-return';
import { keepingFocus } from '../core/ui/keeping-focus';
import { screenHead } from '../core/ui/screen-head';
import { avatar } from '../core/ui/avatar';
import { unread } from '../core/ui/state';
import { graph, nodesOf } from './graph';
import './memory.css';

const MOST_PEOPLE = 12;

/** People and topics of the user's recordings. */
export function enter({ view, signal }: Visit): void {
  let state: State = 'loading';
  const paint = () => !signal.aborted && keepingFocus(view, () => render(screen(briefing.now, state, load), view));
  const load = async () => {
    state = 'loading';
    paint();
    // The operation may be defined later than this screen is entered, so the call waits for it. A
    // falsy result counts as a failure.
    await whenDefined('loadMemory');
    state = (await App.loadMemory()) ? 'loaded' : 'failed';
    paint();
  };
  on('briefing-changed', paint, signal);
  on('new-day', paint, signal);
  onReturn(() => (state === 'failed' ? load() : briefing.refresh()), signal);
  void load();
}

type State = 'loading' | 'loaded' | 'failed';

function screen(about: Briefing | undefined, state: State, retry: () => void): TemplateResult {
  const { people = [], topics = [], stats } = about ?? {};
  // The first field that is present wins, and a count of 0 is kept as a real answer.
  const count = stats?.records ?? stats?.count ?? stats?.total_records;
  const isBlank = people.length + topics.length === 0;
  // An empty list of people counts as zero only if it was really read. With 5 recordings and no
  // people, a completed read gives "5 段录音 · 0 位人物"; otherwise the neutral subtitle appears.
  const isUnknown = count === undefined || (people.length === 0 && briefing.outcome.people !== 'read');
  return html`<div class="od-mem-root" id="od-mem-root">
    ${screenHead({
      title: '记忆',
      sub: html`<span id="od-mem-sub">${isUnknown ? '图谱 · 人物与关系' : `${count} 段录音 · ${people.length} 位人物`}</span>`,
      back: 'agent',
      actions: html`<button
        type="button"
        class="icon-button"
        data-kx-ask=""
        data-kx-return="memory"
        aria-label="问问你的记忆"
      >
        ${icon('search')}
      </button>`,
    })}
    ${isBlank && state === 'failed' && briefing.outcome.memory !== 'read'
      ? unread(retry, '加载失败', '请检查网络后再试')
      : html`
        <section class="card mem-graph" id="od-mem-graph">
          ${isBlank && state === 'loading' ? html`<p class="desk-none">图谱构建中…</p>` : graph(nodesOf(people, topics))}
        </section>
          <div class="desk-head"><h2>人物与关系</h2></div>
          <ul class="desk-rows" id="od-mem-people">${people.length ? peopleRows(people) : noPeople(state, retry)}</ul>`}
  </div>`;
}

/** Shown without people. A failed read isn't reported as an empty list. */
function noPeople(state: State, retry: () => void): TemplateResult {
  // Loading is checked first, so that an earlier failure isn't offered for retry while a new
  // attempt is running.
  if (state === 'loading') return html`<li class="desk-none">加载中…</li>`;
  if (briefing.outcome.people === 'failed')
    return html`<li><button type="button" class="desk-none" @click=${retry}>人物没有加载出来 · 点此重试</button></li>`;
  return html`<li class="desk-none">录音中出现的人物会自动归档到这里</li>`;
}

function peopleRows(people: PersonStat[]): TemplateResult[] {
  // Of 30 people, 12 get a row, while the subtitle counts all 30 and the graph is built from all
  // of them.
  return people.slice(0, MOST_PEOPLE).map(({ name, meetings = 0, last_at }, index) => html`<li>
      <button type="button" class="desk-row" data-person=${name} @click=${() => navigateTo('person', name)}>
        ${avatar(name, index)}
        <span class="body">
          <b class="t">${name}</b>
          <span class="d">${meetings} 段录音${last_at ? ` · 最近 ${fmtDate(last_at)}` : nothing}</span>
        </span>
        ${icon('forward')}
      </button>
    </li>`);
}
