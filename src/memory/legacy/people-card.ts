/*
 * Draws up to eight people around a centre and opens the details of the one chosen. Places are
 * computed once by index, and the lines and nodes look them up by that same index, so the list
 * must not be reordered in between. A person with an id opens the side panel, one without goes to
 * the drill by name. Every action in the panel closes it before going elsewhere, and drafting runs
 * a scan first.
 */
import { html, svg, type TemplateResult } from 'lit-html';
import type { PersonStat } from '../../assistant';
import { App, navigateTo, toast } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { listOf } from '../../net';
import { scan } from '../follow-up';
import { percentOf } from '../percent';
import '../side-panel.css';
import { openTimeTravel } from './time-travel';

const MOST = 8;
const CENTRE = [150, 145] as const;

/** A network of people. Distance shows how often they are mentioned, colour how reliably they keep commitments. */
export function peopleCard(all: PersonStat[]): TemplateResult {
  const people = all.slice(0, MOST);
  if (people.length === 0) return html`<section class="card phone-mem-card"><h2>人物与关系</h2><p class="none">还没有人物与关系，多录几段会自动沉淀</p></section>`;
  // At least 1, because the distances, line widths and node sizes below divide by it.
  const most = Math.max(1, ...people.map(({ mentions = 1 }) => mentions));
  const places = people.map(({ mentions = 0 }, place) => {
    // The first person stands at the top and the others follow clockwise, since y grows downwards.
    // Of four people, the second is at angle 0, directly to the right.
    const angle = (2 * Math.PI * place) / people.length - Math.PI / 2;
    // The most mentioned person is 68 from the centre, one without mentions 110. With a maximum of
    // 10, a person with 5 mentions is at 68 + 0.5 * 42 = 89.
    const distance = 68 + (1 - mentions / most) * 42;
    return [CENTRE[0] + distance * Math.cos(angle), CENTRE[1] + distance * Math.sin(angle)] as const;
  });
  // Both people of a pair may list it; it is drawn once.
  const pairs = people.flatMap(({ collaboration_strength }, from) =>
    listOf(collaboration_strength, { numbers: ['weight'] }).flatMap(({ with_id, weight = 0 }) => {
      // Ids are compared as strings, so 7 matches '7'. A partner who is not among the people shown
      // gives -1, which fails the comparison below, as does a person paired with themselves.
      const to = people.findIndex(({ id }) => id !== undefined && String(id) === String(with_id));
      return to > from ? [{ from, to, weight }] : [];
    }),
  );
  // The floor of 1 also covers an empty list of pairs, for which Math.max would otherwise return
  // -Infinity.
  const closest = Math.max(1, ...pairs.map(({ weight }) => weight));
  const line = (from: readonly [number, number], to: readonly [number, number], width: number, kind: string) =>
    svg`<line class=${kind} x1=${from[0]} y1=${from[1]} x2=${to[0]} y2=${to[1]} stroke-width=${width} />`;
  return html`<section class="card phone-mem-card">
    <h2>关系网络 · ${people.length} 位</h2><small>绿=高兑现 黄=中 红=低 · 点节点查待办</small>
    <svg class="people" viewBox="0 0 300 290" role="group" aria-label="关系网络">
      ${people.map((person, place) => line(CENTRE, places[place]!, 1 + (2 * (person.mentions ?? 0)) / most, toneOf(person)))}
      ${pairs.map(({ from, to, weight }) => line(places[from]!, places[to]!, 0.8 + (2.6 * weight) / closest, 'pair'))}
      ${people.map((person, place) => node(person, places[place]!, 14 + (8 * (person.mentions ?? 0)) / most))}
      <circle class="self" cx=${CENTRE[0]} cy=${CENTRE[1]} r="20" /><text x=${CENTRE[0]} y=${CENTRE[1] + 4} class="inside">我</text>
    </svg>
    <p class="chips">
      <span class="chip accent">兑现≥80%</span><span class="chip warn">55-79%</span>
      <span class="chip danger">&lt;55%</span><span class="chip">协作强度</span>
    </p>
  </section>`;
}

/**
 * Without a numeric rate there is no tone, so an unknown person is not coloured like an unreliable
 * one. Both limits are inclusive: 80 is 'high', 79.9 is 'middle' and 55 still is.
 */
function toneOf({ fulfillment_rate: rate }: PersonStat): string {
  if (typeof rate !== 'number') return '';
  return rate >= 80 ? 'high' : rate >= 55 ? 'middle' : 'low';
}

function node(person: PersonStat, [x, y]: readonly [number, number], radius: number): TemplateResult {
  const { id, name = '?', salience } = person;
  // A missing salience stays distinct from zero. Missing means full opacity and no percentage,
  // while 0 gives an opacity of 0.4 and the label '0%'.
  const heat = typeof salience === 'number' ? Math.min(1, Math.max(0, salience)) : undefined;
  // The circle already contains the first two characters, so the name is repeated outside it only
  // if it is longer than that.
  const label = [name.length > 2 && name.slice(0, 4), heat !== undefined && `${Math.round(heat * 100)}%`];
  const open = () => (id ? openSidePanel(person) : App._openPersonDrill(name));
  const byKey = (event: KeyboardEvent) => event.key === 'Enter' && open();
  return svg`<g
    class="node ${toneOf(person)}"
    data-person=${name}
    data-person-id=${id ?? ''}
    opacity=${0.4 + 0.6 * (heat ?? 1)}
    role="button"
    tabindex="0"
    aria-label=${name}
    @click=${open}
    @keydown=${byKey}
  >
    <circle cx=${x} cy=${y} r=${radius} />
    <text class="inside" x=${x} y=${y + 4}>${name.slice(0, 2)}</text>
    <text x=${x} y=${y < CENTRE[1] ? y - radius - 4 : y + radius + 10}>${label.filter(Boolean).join(' ')}</text>
  </g>` as TemplateResult;
}

/** Details and actions for one person. */
export function openSidePanel({
  name,
  fulfillment_rate: rate,
  pending_commitments = 0,
  fulfilled_commitments = 0,
  avoidance_count,
  aliases = [],
}: PersonStat): void {
  // A count of 0 or an empty list of aliases leaves a 0 here, which the filter removes before the
  // subtitle is joined.
  const facts = [
    `兑现 ${typeof rate === 'number' ? `${percentOf(rate)}%` : '—'}`,
    `待办 ${pending_commitments} 进行中 / ${fulfilled_commitments} 已完成`,
    avoidance_count && `回避 ${avoidance_count}`,
    aliases.length && `别名 ${aliases.slice(0, 3).join('/')}`,
  ];
  // Returns a handler, so it can refer to the panel although that is assigned further down: by the
  // time a button is pressed, the panel exists.
  const leave = (to: () => unknown) => () => {
    panel.close();
    void to();
  };
  const draft = async () => {
    // Disables the button during the scan, so that a second click cannot start another one.
    paint(true);
    const failure = await scan();
    // If the panel was closed during the scan, its result must neither navigate nor show a
    // message.
    if (panel.signal.aborted) return;
    // A falsy result means success. Anything else is the message for the toast, after which the
    // button is enabled again for another try.
    if (!failure) return leave(() => navigateTo('initiatives'))();
    toast(failure);
    paint(false);
  };
  const paint = (isBusy: boolean) =>
    panel.update(html`<h3>待办与跟进</h3>
      <p>点击下方"起草跟进"，让 AI 助手梳理人物与关系并给出建议。</p>
      <button type="button" class="button primary wide" ?disabled=${isBusy} @click=${draft}>${isBusy ? '正在扫描…' : '起草跟进 · 梳理人物关系'}</button>
      <button type="button" class="button wide" @click=${leave(() => openTimeTravel(name))}>查看时间轴 →</button>
      <button type="button" class="button wide" @click=${leave(() => App._openPersonDrill(name))}>查看历史会议</button>`);
  const panel = openSheet({ title: name, sub: facts.filter(Boolean).join(' · '), name: 'side-panel' });
  panel.element.id = 'kx-person-side';
  // The first painting has to follow openSheet, because paint updates the panel that it returns.
  paint(false);
}
