import { html, nothing, render, type TemplateResult } from 'lit-html';
import type { PersonStat, TopicStat } from '../../assistant';
import { icon, navigateTo, type Visit } from '../../core';
import { track } from '../../core/telemetry/track';
import { avatar } from '../../core/ui/avatar';
import { API, listOf, read } from '../../net';
import './portrait.css';

interface Portrait {
  total_meetings?: number;
  fulfillment_rate?: number;
  l2_pass_rate?: number;
  avg_todos_per_meeting?: number;
  overdue_commitments?: number;
}

interface Known {
  portrait: Portrait;
  topics: TopicStat[];
  people: PersonStat[];
}

const MOST = 3;

/** Figures about the user's decisions and commitments in the last month. */
export function enter({ view, signal }: Visit): void {
  const show = (content: TemplateResult | typeof nothing) => !signal.aborted && render(content, view);
  const load = async () => {
    show(html`<p class="card">加载中…</p>`);
    const ask = <Data extends object>(address: string) => read<Data>(address, { signal }).catch(() => undefined);
    const [portrait, topics, people] = await Promise.all([
      ask<Portrait>(API.aggPortrait),
      ask<{ topics?: TopicStat[] }>(API.aggTopics),
      ask<{ people?: PersonStat[] }>(API.aggPeople),
    ]);
    if (signal.aborted) return;
    track('memory', 'portrait_render', { outcome: portrait ? 'ok' : 'error' });
    if (!portrait)
      return show(
        html`<div class="card state">
          ${icon('warning')}<strong>加载失败</strong><button type="button" class="button" @click=${load}>重试</button>
        </div>`,
      );
    show(card({ portrait, topics: listOf(topics?.topics), people: listOf(people?.people) }, load));
  };
  void load();
}

const numberOf = (value: unknown) => Number(value) || 0;

/** Formats a rate, which the service sends as a percentage. */
const percent = (rate: unknown) => `${Math.min(100, Math.max(0, Math.round(numberOf(rate))))}%`;

const most = <Entry>(entries: Entry[], amount: (entry: Entry) => unknown) =>
  [...entries].sort((one, other) => numberOf(amount(other)) - numberOf(amount(one))).slice(0, MOST);

function card({ portrait, topics, people }: Known, again: () => void): TemplateResult | typeof nothing {
  const { total_meetings, fulfillment_rate, l2_pass_rate, avg_todos_per_meeting, overdue_commitments } = portrait;
  if (numberOf(total_meetings) <= 0 && numberOf(fulfillment_rate) <= 0 && topics.length === 0) return nothing;
  const figures = [
    [percent(fulfillment_rate), '兑现率'],
    [percent(l2_pass_rate), '二确率'],
    [numberOf(avg_todos_per_meeting).toFixed(1), '待办/场'],
  ];
  const bars = most(topics, ({ count }) => count);
  const highest = Math.max(1, numberOf(bars[0]?.count));
  const closest = most(people, ({ meetings }) => meetings);
  const late = numberOf(overdue_commitments);
  return html`<section class="card kx-mem-portrait">
    <header><h2>决策画像 · 近 30 天</h2><button type="button" @click=${again}>${icon('retry')}重新生成</button></header>
    <dl>${figures.map(([value, name]) => html`<div><dd>${value}</dd><dt>${name}</dt></div>`)}</dl>
    ${bars.map(({ name, count }) => html`<p class="bar">
      <span>${name}</span>
      <i><b style="width: ${Math.max(8, Math.round((numberOf(count) / highest) * 100))}%"></b></i>
      <span>${numberOf(count)}</span>
    </p>`)}
    ${closest.length
      ? html`<p class="closest">
          ${closest.map(({ name = '' }, place) => avatar(name, place))}<span>高频协作 · ${closest.map(({ name }) => name).join(' / ')}</span>
        </p>`
      : nothing}
    <p>
      ${bars[0] ? html`近 30 天你在 <b>${bars[0].name}</b> 话题决策密度最高；` : nothing}高风险动作二确率 ${percent(l2_pass_rate)}${
        late > 0 ? `，但有 ${late} 项承诺已逾期，建议先跟进。` : '，承诺跟进良好。'
      }
    </p>
    <button type="button" class="onward" @click=${() => navigateTo('initiatives')}>去助手处理 ›</button>
  </section>`;
}
