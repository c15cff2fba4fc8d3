/*
 * Draws a graph of nodes on a time axis and answers questions about it. A question starts two
 * independent requests: one returns a new graph with an answer and the nodes to highlight, the
 * other finds matching recordings. Their results go into the variables of `enter`, and `paint`
 * redraws the card from these. Questions from the form and from the published functions run
 * through the same `Questions` object, which exists for as long as its visit is displayed.
 */
import { html, nothing, render, svg, type TemplateResult } from 'lit-html';
import { fmtMonthDay, latest, openRecord, parseTime, type Visit } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { unread } from '../../core/ui/state';
import '../../core/ui/desk.css';
import { API, listOf, read, send, textsOf } from '../../net';
import './memory-graph.css';
import { across, HEIGHT, placed, placeOf, WIDTH, type GraphNode, type Placed } from './over-time';

// A year of the user's memory on a time axis. A question highlights the nodes on which its answer is based.

interface Snapshot {
  nodes?: GraphNode[];
  edges?: { from: string; to: string; strong?: boolean }[];
  timeline?: { x: number; label?: string; is_now?: boolean }[];
}

interface Hit {
  id: string;
  title?: string;
  snippet?: string;
  summary?: string;
  score?: number;
}

/**
 * With fewer nodes than this, a hint to record more takes the place of the drawing.
 */
const FEWEST = 3;

interface Questions {
  recall(query: string): void;
  searchRecords(query: string): void;
}

/** The displayed card. */
let shown: Questions | undefined;

/** Published functions, which act like a question typed into the card. */
export const recall = (query: string) => shown?.recall(query);
export const searchRecords = (query: string) => shown?.searchRecords(query);

export function enter({ view, signal }: Visit): void {
  let graph: Snapshot | 'loading' | 'failed' = 'loading';
  let answer: TemplateResult | typeof nothing = nothing;
  let found: TemplateResult | typeof nothing = nothing;
  // Ids of the nodes behind the last answer. While it is empty, nothing is dimmed.
  let focus = new Set<string>();
  // Shared by `load` and `recall`, since both replace the graph: a slow first snapshot must not
  // overwrite the graph of a later question. The search for recordings has its own `questions`, so
  // neither request cancels the other.
  const newest = latest();
  const questions = latest();

  const paint = () => {
    if (signal.aborted) return;
    render(
      html`<section class="card kx7-graph-card">
        <h2>记忆图谱 · 跨 12 个月自动沉淀</h2>
        <form class="kx7-graph-search" @submit=${ask}>
          <input class="field" name="query" aria-label="问一句" placeholder="问一句：小林上次提到的是哪个项目？" enterkeyhint="search" autocomplete="off" />
          <button class="button primary">检索</button>
        </form>
        <div class="kx7-graph-narrative">${answer}</div>
        <div class="kx7-graph-recs">${found}</div>
        <div class="kx7-graph-svg-wrap">${drawing()}</div>
      </section>`,
      view,
    );
  };

  const drawing = () => {
    if (graph === 'loading') return html`<p class="desk-none">加载中…</p>`;
    if (graph === 'failed') return unread(load);
    if (listOf(graph.nodes).length < FEWEST) return html`<p class="desk-none kx7-graph-empty">再录几条录音<br />记忆图谱就长出来了</p>`;
    return draw(graph, focus);
  };

  const load = async () => {
    const isNewest = newest.begin();
    graph = 'loading';
    paint();
    const snapshot = await read<Snapshot>(API.graphSnapshot, { signal }).catch(() => 'failed' as const);
    // No check for the end of the visit is needed here, as `paint` makes it.
    if (!isNewest()) return;
    graph = snapshot;
    paint();
  };

  const ask = (event: SubmitEvent) => {
    // Without this the browser would submit the form and reload the page.
    event.preventDefault();
    own.recall(String(new FormData(event.target as HTMLFormElement).get('query')));
  };

  const own: Questions = {
    async recall(asked) {
      const query = asked.trim();
      if (!query) return;
      const isNewest = newest.begin();
      // The old answer vanishes at once, because `searchRecords` paints before its first `await`.
      // The search isn't awaited, so the two requests run side by side.
      answer = nothing;
      own.searchRecords(query);
      try {
        // The rest of the reply is the new snapshot. The local `recall` hides the published
        // function of that name within this block.
        const { recall, ...snapshot } = await send<Snapshot & { recall?: { node_ids?: string[]; narrative?: string } }>(
          'POST',
          API.graphRecall,
          { query, range: '12' },
        );
        if (!isNewest()) return;
        graph = snapshot;
        focus = new Set(textsOf(recall?.node_ids));
        answer = recall?.narrative ? html`“${query}” → ${recall.narrative}` : nothing;
      } catch {
        // The search for recordings reports its own failures.
        if (!isNewest() || graph !== 'loading') return;
        // The question has superseded the first reading, whose result will be ignored, so the
        // graph would stay in its loading state for good. A graph that is already displayed is
        // kept instead.
        graph = 'failed';
      }
      paint();
    },
    async searchRecords(asked) {
      const query = asked.trim();
      if (!query) return;
      // Begun after the check for an empty query, so a blank question doesn't discard a search
      // under way.
      const isLastQuestion = questions.begin();
      found = html`<p class="desk-none">正在检索录音…</p>`;
      paint();
      // A failed search yields undefined and an unsuccessful one an empty list, which lead to
      // different messages.
      const hits = await send<{ hits?: Hit[] }>('POST', API.search, { query, top_k: 6 })
        .then(({ hits }) => listOf(hits, { texts: ['id'], numbers: ['score'] }), () => undefined);
      if (!isLastQuestion()) return;
      found = hits ? recordings(hits) : html`<p class="desk-none" role="alert">检索失败,请重试</p>`;
      paint();
    },
  };

  shown = own;
  // The next visit may have set `shown` before this one is aborted. The comparison keeps the old
  // visit from removing the new one's functions.
  signal.addEventListener('abort', () => shown === own && (shown = undefined), { once: true });
  void load();
}

function recordings(hits: Hit[]): TemplateResult {
  if (hits.length === 0) return html`<p class="desk-none">没有匹配的录音</p>`;
  return html`<h3>录音 (${hits.length})</h3>
    ${hits.map(
      ({ id, title, snippet, summary, score }) => html`<button
        type="button"
        class="kx7-graph-rec"
        data-rec-id=${id}
        @click=${() => void openRecord(id)}
      >
      《${title || '录音'}》${typeof score === 'number' ? html`<small> · ${score.toFixed(2)}</small>` : nothing}
      ${snippet || summary ? html`<span>${snippet || summary}</span>` : nothing}
    </button>`)}`;
}

function draw({ nodes, edges, timeline }: Snapshot, focus: Set<string>): TemplateResult {
  const all = listOf(nodes, { texts: ['id', 'label'] });
  const ticks = listOf(timeline);
  const places = new Map(all.map((node) => [node.id, placeOf(node)]));
  // The last tick is marked as the present, whatever its `is_now` says; that flag affects the
  // class of the tick's label.
  const now = ticks.at(-1);
  // An edge stays bright only if both its ends are in focus. With "a" and "b" in focus, the edge
  // from a to b is bright and the one from a to c is dim.
  const isDim = (...ids: string[]) => focus.size > 0 && !ids.every((id) => focus.has(id));
  // Edges are drawn before the nodes, which therefore lie on top, and an edge with an unknown end
  // is skipped. The control point of a strong edge is the midpoint, which makes it straight; a
  // weak one bends upwards. Between (100, 80) and (200, 120) the weak edge's control point is
  // (150, 86) instead of (150, 100).
  return html`<svg class="kx7-graph-svg" viewBox="0 0 ${WIDTH} ${HEIGHT}" role="group" aria-label="记忆图谱">
    <line class="axis" x1="20" x2="340" y1="244" y2="244" />
    ${ticks.map(({ x, label, is_now }) => svg`<text
      class="kx7-axis-tick ${is_now ? 'is-now' : ''}" x=${across(x)} y="256">${label}</text>`)}
    ${now
      ? svg`<circle class="kx7-recall-pulse" cx=${across(now.x)} cy="238" r="6" />
          <circle class="now" cx=${across(now.x)} cy="238" r="3.5" />`
      : nothing}
    ${listOf(edges, { texts: ['from', 'to'] }).map(({ from, to, strong }) => {
      const [start, end] = [places.get(from), places.get(to)];
      if (!start || !end) return nothing;
      const path = `M${start.join()}Q${(start[0] + end[0]) / 2},${(start[1] + end[1]) / 2 - (strong ? 0 : 14)} ${end.join()}`;
      return svg`<path class="kx7-edge ${strong ? 'is-strong' : 'is-weak'} ${isDim(from, to) ? 'is-dim' : ''}" d=${path} />`;
    })}
    ${placed(all).map((one) => nodeGroup(one, isDim(one.node.id), focus.has(one.node.id)))}
  </svg>`;
}

function nodeGroup({ node, rank, at: [x, y], radius, opacity, stroke, name }: Placed, isDim: boolean, isFocus: boolean): TemplateResult {
  const open = () => openNode(node);
  // An SVG group with the role of a button gets no keyboard handling from the browser, so Enter
  // has to be handled here.
  const byKey = (event: KeyboardEvent) => event.key === 'Enter' && open();
  // The `svg` tag is needed for a nested fragment; with `html` its elements would be created
  // outside the SVG namespace and not be drawn. The first circle has a fixed radius of 12, however
  // small the visible node is.
  return svg`<g
    class="kx7-node ${isDim ? 'is-dim' : ''} ${isFocus ? 'is-focus' : ''}"
    data-id=${node.id}
    data-kind=${node.kind ?? ''}
    data-rank=${rank}
    opacity=${opacity}
    role="button"
    tabindex="0"
    aria-label=${node.label ?? ''}
    @click=${open}
    @keydown=${byKey}
  >
    <circle class="reach" cx=${x} cy=${y} r="12" />
    <circle class="body" cx=${x} cy=${y} r=${radius} stroke-width=${stroke} />
    ${name ? svg`<text class="kx7-node-label" x=${name.x} y=${name.y}>${name.text}</text>` : nothing}
  </g>` as TemplateResult;
}

const KINDS: { [kind: string]: string } = {
  person: 'PERSON · 人物',
  project: 'PROJECT · 项目',
  decision: 'DECISION · 决策',
  concept: 'CONCEPT · 概念',
};

function openNode({ kind = '', label = '', mention_count, last_seen_at, first_seen_at, record_ids, salience }: GraphNode): void {
  const last = parseTime(last_seen_at);
  const first = parseTime(first_seen_at);
  // A missing or zero number of mentions shows as 1, and a salience that isn't a number as 0.00.
  // Months count from 0, hence the + 1; 7 March 2025 reads "2025-3-7", without padding.
  const facts = [
    ['提及次数', mention_count || 1],
    ['最近出现', last ? fmtMonthDay(last) : '—'],
    ['首次出现', first ? `${first.getFullYear()}-${first.getMonth() + 1}-${first.getDate()}` : '—'],
    ['关联录音', `${record_ids?.length ?? 0} 段`],
    ['显著性 salience', (Number(salience) || 0).toFixed(2)],
  ];
  // A kind without an entry of its own in `KINDS` is shown as it came.
  openSheet(
    { title: label, sub: Object.hasOwn(KINDS, kind) ? KINDS[kind]! : kind, name: 'kx7-node' },
    html`<dl class="node-facts">${facts.map(([name, value]) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`)}</dl>`,
  );
}
