/*
 * Draws a small map of up to five names as buttons over an SVG with curves. nodesOf picks and
 * orders the names, and a node's index in that order decides its place, so the list and PLACES
 * must stay in step. The curves use the same percentages as the buttons, which keeps their ends
 * under the nodes at any card size.
 */
import { html, nothing, svg, type TemplateResult } from 'lit-html';
import '../core/ui/desk.css';
import type { PersonStat, TopicStat } from '../assistant';
import './graph.css';

// The most frequent topic, surrounded by other topics and people.

export interface GraphNode {
  name: string;
  kind: 'topic' | 'person';
}

/** Positions in percent of the card. The first one is the centre. */
const PLACES = [[50, 48], [16, 22], [84, 26], [22, 79], [77, 76]] as const;
/**
 * Counted in code points, so a surrogate pair isn't cut in half. The full name stays in the
 * aria-label.
 */
const LABEL_LENGTH = 4;

/**
 * Yields at most 1 + 2 + 2 = 5 nodes, as many as there are places; a sixth would have no position.
 * Without topics, the first person takes the centre.
 */
export function nodesOf(people: PersonStat[], topics: TopicStat[]): GraphNode[] {
  const of = (kind: GraphNode['kind'], all: { name: string }[]) => all.map(({ name }): GraphNode => ({ name, kind }));
  return [...of('topic', topics.slice(0, 1)), ...of('person', people.slice(0, 2)), ...of('topic', topics.slice(1, 3))];
}

export function graph(nodes: GraphNode[]): TemplateResult {
  const [centre, ...others] = nodes;
  // A single node has nothing to be connected to, so it gets the blank drawing as well.
  if (!centre || others.length === 0) {
    return html`<div class="graph blank" aria-hidden="true">
      ${lines(PLACES.length - 1)}${PLACES.map((_, place) => html`<i class=${place ? '' : 'centre'} style=${at(place)}></i>`)}
    </div>
      <p class="desk-none">录音与对话沉淀后，这里会长出你的记忆图谱</p>`;
  }
  return html`<div class="graph" role="group" aria-label="记忆图谱：「${centre.name}」与${others.map(({ name }) => `「${name}」`).join('')}相关">
    ${lines(others.length)}${nodes.map(nodeButton)}
  </div>`;
}

const at = (place: number) => `left: ${PLACES[place]![0]}%; top: ${PLACES[place]![1]}%`;

/** Curves from the centre to each other node, bent upwards above the centre and downwards below it. */
function lines(count: number): TemplateResult {
  // The control point lies halfway across, at the height of the target. For the place at 16, 22
  // the path is M50 48Q33 22 16 22, which leaves the centre steeply and arrives level.
  const [fromX, fromY] = PLACES[0];
  return html`<svg viewBox="0 0 100 100" preserveAspectRatio="none" aria-hidden="true">
    ${count > 2 ? svg`<path d="M16 22Q8 50 22 79" />` : nothing}
    ${PLACES.slice(1, count + 1).map(([x, y], index) => {
      const path = `M${fromX} ${fromY}Q${(fromX + x) / 2} ${y} ${x} ${y}`;
      return svg`<path class=${index % 2 ? 'topic' : 'person'} d=${path} />`;
    })}
  </svg>`;
}

function nodeButton({ name, kind }: GraphNode, place: number): TemplateResult {
  const question = `「${name}」最近有哪些关联记录与结论？`;
  return html`<button
    type="button"
    class="${kind} ${place === 0 ? 'centre' : ''}"
    style=${at(place)}
    data-kx-ask=${question}
    data-kx-ask-label=${question}
    data-kx-return="memory"
    aria-label="${kind === 'topic' ? '话题' : '人物'}${question}"
  ><span>${Array.from(name).slice(0, LABEL_LENGTH).join('')}</span></button>`;
}
