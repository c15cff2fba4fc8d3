/*
 * Loads three aggregates at once and shows them as one card. The portrait is required: without it
 * there is an error state that offers to load again. Topics and people are optional, and a failure
 * there merely leaves out their parts. The same load function serves the first visit, the retry
 * and the button in the card's header.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import type { PersonStat, TopicStat } from '../../assistant';
import { icon, navigateTo, type Visit } from '../../core';
import { track } from '../../core/telemetry/track';
import { avatar } from '../../core/ui/avatar';
import { awaited, unread } from '../../core/ui/state';
import { API, read } from '../../net';
import { percentOf } from '../percent';
import { wellFormedMemory, type Portrait } from './cards-data';
import '../../core/ui/desk.css';
import './portrait.css';

const MOST = 3;

/** Figures about the user's decisions and commitments in the last month. */
export function enter({ view, signal }: Visit): void {
  // After the visit has ended, the view may already hold something else, so nothing is rendered
  // into it any more.
  const show = (content: TemplateResult | typeof nothing) => !signal.aborted && render(content, view);
  const load = async () => {
    show(awaited());
    // Each failure turns into undefined on its own. Otherwise one rejected request would make
    // Promise.all reject and discard the other two answers.
    const ask = <Data extends object>(address: string) => read<Data>(address, { signal }).catch(() => undefined);
    const [portrait, topics, people] = await Promise.all([
      ask<Portrait>(API.aggPortrait),
      ask<{ topics?: TopicStat[] }>(API.aggTopics),
      ask<{ people?: PersonStat[] }>(API.aggPeople),
    ]);
    // Has to come before the tracking, because an aborted request also ends as undefined and would
    // be counted as an error.
    if (signal.aborted) return;
    track('memory', 'portrait_render', { outcome: portrait ? 'ok' : 'error' });
    if (!portrait) return show(unread(load));
    show(card(wellFormedMemory({ portrait, topics: topics?.topics, people: people?.people }), load));
  };
  void load();
}

/**
 * Sorts a copy, as sort would reorder the caller's array. Entries with equal amounts keep their
 * order.
 */
const most = <Entry>(entries: Entry[], amount: (entry: Entry) => number) =>
  [...entries].sort((one, other) => amount(other) - amount(one)).slice(0, MOST);

function card({ portrait, topics, people }: ReturnType<typeof wellFormedMemory>, again: () => void): TemplateResult | typeof nothing {
  const { total_meetings, fulfillment_rate, l2_pass_rate, avg_todos_per_meeting = 0, overdue_commitments: late = 0 } = portrait;
  // Rendering nothing also removes the loading state. A rate of 0 counts as absent here, so a user
  // without meetings, rate and topics sees no card rather than one full of zeros.
  if (!total_meetings && !fulfillment_rate && topics.length === 0) return nothing;
  const approved = `${percentOf(l2_pass_rate)}%`;
  const figures = [
    [`${percentOf(fulfillment_rate)}%`, '兑现率'],
    [approved, '二确率'],
    [avg_todos_per_meeting.toFixed(1), '待办/场'],
  ];
  const bars = most(topics, ({ count = 0 }) => count);
  // The bars are sorted, so the first has the highest count; the floor of 1 prevents 0 / 0. Counts
  // of 20, 5 and 1 give widths of 100, 25 and 8 percent, the last one raised from 5 to stay
  // visible.
  const highest = Math.max(1, bars[0]?.count ?? 0);
  const closest = most(people, ({ meetings = 0 }) => meetings);
  return html`<section class="card kx-mem-portrait">
    <header><h2>决策画像 · 近 30 天</h2><button type="button" @click=${again}>${icon('retry')}重新生成</button></header>
    <dl class="figures">${figures.map(([value, name]) => html`<div><dd>${value}</dd><dt>${name}</dt></div>`)}</dl>
    ${bars.map(({ name, count = 0 }) => html`<p class="bar">
      <span>${name}</span>
      <i><b style="width: ${Math.max(8, Math.round((count / highest) * 100))}%"></b></i>
      <span>${count}</span>
    </p>`)}
    ${closest.length
      ? html`<p class="closest">
          ${closest.map(({ name = '' }, place) => avatar(name, place))}<span>高频协作 · ${closest.map(({ name }) => name).join(' / ')}</span>
        </p>`
      : nothing}
    <p>
      ${bars[0] ? html`近 30 天你在 <b>${bars[0].name}</b> 话题决策密度最高；` : nothing}高风险动作二确率 ${approved}${
        late > 0 ? `，但有 ${late} 项承诺已逾期，建议先跟进。` : '，承诺跟进良好。'
      }
    </p>
    <button type="button" class="onward" @click=${() => navigateTo('initiatives')}>去助手处理 ›</button>
  </section>`;
}
