/*
 * Loads a network of people and draws it as a ring with a caption and a ranking below. The
 * selection is kept in the visit's closure, and each change of it renders the whole content again
 * from the network already loaded. The first choice of a person highlights their connections, the
 * second opens their details. Merging people loads everything anew.
 */
import { html, nothing, render, svg, type TemplateResult } from 'lit-html';
import { App, beginningOf, icon, latest, on, type Visit } from '../../core';
import { awaited } from '../../core/ui/state';
import '../../core/ui/desk.css';
import { API, listOf, read } from '../../net';
import './relations.css';

// People who appear in the same recordings, drawn as a ring.

interface Person {
  id: string;
  label?: string;
  weight?: number;
}

interface Pair {
  source: string;
  target: string;
  weight?: number;
}

interface Network {
  nodes?: Person[];
  edges?: Pair[];
  total_people?: number;
  total_records?: number;
}

const MOST_ON_RING = 18;
const MOST_RANKED = 8;
const CENTRE = [160, 171] as const;
const RADIUS = 122;

export function enter({ view, signal }: Visit): void {
  const newest = latest();
  // Kept outside load, as every painting reads it; undefined means that nobody is selected.
  let selected: string | undefined;
  const show = (content: TemplateResult) =>
    !signal.aborted && render(html`<div class="desk-head"><h2>关系图谱</h2><small class="kx-ws-hint">谁和谁常一起出现</small></div>${content}`, view);
  const load = async () => {
    const isNewest = newest.begin();
    show(awaited());
    const network = await read<Network>(API.graph, { retries: 2, signal }).catch(() => undefined);
    // A merge can start a second load while the first is still waiting. The older answer stops
    // here, so it cannot overwrite the newer one, not even with its error.
    if (!isNewest()) return;
    if (!network)
      return show(
        html`<div class="state">
          ${icon('warning')}<strong>图谱加载失败，请检查网络后重试。</strong>
          <button type="button" class="button" id="kx-graph-retry" @click=${load}>重试</button>
        </div>`,
      );
    const paint = () => show(content(network, selected, choose));
    // Choosing the selected person again opens them and leaves the selection as it is, so nothing
    // needs painting.
    const choose = (id: string) => {
      if (id === selected) return openPerson(id);
      selected = id;
      paint();
    };
    // The selected id may have disappeared in a merge, so new data starts without a selection.
    selected = undefined;
    paint();
  };
  // Bound to the visit's signal, so the subscription does not outlive the view.
  on('people-merged', load, signal);
  void load();
}

/** The beginning of a name that fits beside the ring. */
function shortened(name: string): string {
  // Chinese characters are wider than Latin letters, so fewer of them fit. The ellipsis is added
  // only if something was cut off.
  const start = beginningOf(name, /\p{Script=Han}/u.test(name) ? 5 : 7);
  return start === name ? name : `${start}…`;
}

const openPerson = (name: string) => App._openPersonDrill(name);

function content(
  { nodes, edges, total_people = 0, total_records = 0 }: Network,
  selected: string | undefined,
  choose: (id: string) => void,
): TemplateResult {
  // The ring and the ranking each take the beginning of this list in the order received; nothing
  // here sorts it.
  const people = listOf(nodes, { texts: ['id', 'label'], numbers: ['weight'] });
  const pairs = listOf(edges, { texts: ['source', 'target'], numbers: ['weight'] });
  if (people.length === 0)
    return html`<div class="state">${icon('person')}<strong>还没有可成图的人物关系。</strong><span>多录几场有多人参与的会议，这里会长出你的人脉网络。</span></div>`;
  return html`<div class="card" id="kx-graph-wrap">
      <p class="kx-graph-stat">${total_people} 人 · ${pairs.length} 组关系 · 基于 ${total_records} 条多人录音</p>
      ${ring(people.slice(0, MOST_ON_RING), pairs, selected, choose)}
      <p class="kx-graph-cap" id="kx-graph-cap">
        ${selected === undefined ? '点一个人，看 TA 和谁常一起出现。圈越大=出现越多，线越粗=共事越频。' : caption(selected, pairs)}
      </p>
    </div>
    ${ranking(people, pairs)}`;
}

/**
 * Takes the id first, so that the result can be passed to filter directly.
 */
const touches = (id: string) => ({ source, target }: Pair) => source === id || target === id;

/** The people connected to a person, the strongest connection first. */
const partnersOf = (id: string, pairs: Pair[]) => pairs.filter(touches(id)).map(({ source, target }) => (source === id ? target : source));

/**
 * Names at most eight partners but counts them all. The pairs are not limited to the ring, so the
 * count can exceed the number of highlighted lines.
 */
function caption(id: string, pairs: Pair[]): TemplateResult {
  const partners = partnersOf(id, pairs);
  const ties = partners.length ? ` 常和 ${partners.slice(0, 8).join('、')} 一起出现（${partners.length} 人）。` : ' 目前还没有和别人共同出现的记录。';
  return html`<b>${id}</b>${ties} <span class="next">再点一次看 TA 的详情 ›</span>`;
}

function ring(people: Person[], pairs: Pair[], selected: string | undefined, choose: (id: string) => void): TemplateResult {
  // Angles by id, starting at the top and going clockwise. Lines and nodes both look up their
  // position here, so ids need to be unique: with a duplicate, the later angle applies to both
  // nodes.
  const places = new Map(people.map(({ id }, index) => [id, (2 * Math.PI * index) / people.length - Math.PI / 2]));
  // Returns strings rounded to one decimal, which is why the label converts its y back to a number
  // before adding to it.
  const at = (angle: number, radius = RADIUS) =>
    [CENTRE[0] + radius * Math.cos(angle), CENTRE[1] + radius * Math.sin(angle)].map((value) => value.toFixed(1)) as [string, string];
  // Relies on the first person having the largest weight. A weight above it is capped when the
  // radius is computed, and a missing or zero weight becomes 1 to avoid dividing by zero. With 10
  // as the heaviest, a weight of 5 gives a radius of 5 + 5.5 = 10.5.
  const heaviest = people[0]?.weight || 1;
  const closest = Math.max(1, ...pairs.map(({ weight = 0 }) => weight));
  const line = (pair: Pair) => {
    const ends = [places.get(pair.source), places.get(pair.target)];
    // Skips pairs with an end outside the ring. The comparison must be with undefined, since 0 is
    // a valid angle: the second of four people has it.
    if (ends[0] === undefined || ends[1] === undefined) return nothing;
    const [[x1, y1], [x2, y2]] = [at(ends[0]), at(ends[1])];
    const share = (pair.weight ?? 0) / closest;
    // Without a selection, the opacity grows with the weight from 0.18 to 0.58. With one, the
    // weight no longer matters: the person's own lines get 0.85 and the others nearly vanish at
    // 0.05.
    const opacity = selected === undefined ? 0.18 + 0.4 * share : touches(selected)(pair) ? 0.85 : 0.05;
    const width = (0.7 + 2.6 * share).toFixed(2);
    return svg`<line class="kx-gedge" x1=${x1} y1=${y1} x2=${x2} y2=${y2} stroke-width=${width} opacity=${opacity.toFixed(2)} />`;
  };
  const node = ({ id, label = id, weight = 0 }: Person) => {
    const angle = places.get(id)!;
    const [x, y] = at(angle);
    const [labelX, labelY] = at(angle, RADIUS + 22);
    // The cosine tells the side of the ring. Labels on the right start at their point and those on
    // the left end there, so both grow away from the ring; near the top and bottom they are
    // centred.
    const side = Math.cos(angle);
    const byKey = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      // Keeps the space bar from scrolling the page.
      event.preventDefault();
      choose(id);
    };
    return svg`<g
      class="kx-gnode ${id === 'me' ? 'me' : ''}"
      data-id=${id}
      role="button"
      tabindex="0"
      aria-label=${label}
      aria-pressed=${id === selected}
      @click=${() => choose(id)}
      @keydown=${byKey}
    >
      <circle cx=${x} cy=${y} r="22" class="reach" />
      <circle cx=${x} cy=${y} r=${(5 + (11 * Math.min(weight, heaviest)) / heaviest).toFixed(1)} />
      <text
        x=${labelX}
        y=${Number(labelY) + 3}
        text-anchor=${side > 0.3 ? 'start' : side < -0.3 ? 'end' : 'middle'}
      >${shortened(label)}</text>
    </g>`;
  };
  return html`<svg id="kx-graph-svg" viewBox="-50 0 420 340" role="group" aria-label="人物关系">${pairs.map(line)}${people.map(node)}</svg>`;
}

/**
 * Draws on all people, not just those on the ring. The partner named in a row is the first one
 * found in the pairs, so it depends on their order. A row opens the person at once, without
 * selecting them first.
 */
function ranking(people: Person[], pairs: Pair[]): TemplateResult {
  return html`<section id="kx-grank-wrap">
    <div class="desk-head"><h2>高频协作 · 排行</h2></div>
    <div class="desk-rows">
      ${people.slice(0, MOST_RANKED).map(({ id, label = id, weight = 0 }, place) => {
        const [partner] = partnersOf(id, pairs);
        return html`<button type="button" class="desk-row kx-grank-r" data-id=${id} @click=${() => openPerson(id)}>
          <span class="od-ric">${icon('person')}</span>
          <span class="body"><b class="t">${label}</b><span class="d">${weight} 次会议${partner ? ` · 与${partner}最紧密` : ''}</span></span>
          ${place === 0 ? html`<span class="chip accent">最紧密</span>` : nothing}
        </button>`;
      })}
    </div>
  </section>`;
}
