// The layout of the memory graph: nodes, lines and names. Time runs from left to right.

export interface GraphNode {
  id: string;
  label?: string;
  kind?: string;
  /** 0 to 1, like `y`. */
  x: number;
  y: number;
  /** The radius, relative to the width. */
  r?: number;
  mention_count?: number;
  first_seen_at?: string | number;
  last_seen_at?: string | number;
  record_ids?: string[];
  salience?: number;
}

export const WIDTH = 360;
export const HEIGHT = 260;
const MARGIN = 20;
const MOST_NAMES = 4;
const NAME_LENGTH = 6;
/** Styles by rank: the largest nodes are emphasised, the smallest left out. */
const BANDS = [
  { below: 3, size: 1, opacity: 1, stroke: 1.4 },
  { below: 8, size: 0.62, opacity: 0.62, stroke: 1 },
  { below: 12, size: 0.42, opacity: 0.3, stroke: 0.7 },
];

export interface Placed {
  node: GraphNode;
  rank: number;
  at: [x: number, y: number];
  radius: number;
  opacity: number;
  stroke: number;
  name?: { text: string; x: number; y: number };
}

export const across = (x: number) => MARGIN + (WIDTH - 2 * MARGIN) * x;
export const placeOf = ({ x, y }: GraphNode): [number, number] => [across(x), 16 + 200 * y];

export function placed(nodes: GraphNode[]): Placed[] {
  const byRank = [...nodes].sort((one, other) => (other.r ?? 0) - (one.r ?? 0));
  const taken: Box[] = [];
  return nodes.flatMap((node) => {
    const rank = byRank.indexOf(node);
    const band = BANDS.find(({ below }) => rank < below);
    if (!band) return [];
    const { size, opacity, stroke } = band;
    const at = placeOf(node);
    const radius = Math.min(5.5, Math.max(1.8, 320 * (node.r || 0.04))) * size;
    return { node, rank, at, radius, opacity, stroke, name: rank < MOST_NAMES ? nameOf(node, rank, at, radius, taken) : undefined };
  });
}

type Box = [left: number, top: number, right: number, bottom: number];

const LETTER = 11;
const EDGE = 4;

/** The position of a node's name. Undefined if there is no room. */
function nameOf({ label = '' }: GraphNode, rank: number, [x, y]: [number, number], radius: number, taken: Box[]): Placed['name'] {
  const text = label.slice(0, NAME_LENGTH);
  if (!text) return undefined;
  const isBelow = rank === 0 || (rank > 1 && y < 0.55 * HEIGHT);
  const baseline = isBelow ? y + radius + LETTER : y - radius - 3;
  // Latin letters are narrower than Chinese characters.
  const half = ([...text].reduce((sum, letter) => sum + (letter < '\u2e80' ? 0.6 : 1), 0) * LETTER) / 2 + 3;
  // Near the edge, the name is shifted inwards.
  const middle = Math.min(WIDTH - EDGE - half, Math.max(EDGE + half, x));
  const box: Box = [middle - half, baseline - LETTER, middle + half, baseline + 3];
  const [left, top, right, bottom] = box;
  if (top < EDGE || bottom > HEIGHT - EDGE) return undefined;
  if (taken.some((other) => left <= other[2] && right >= other[0] && top <= other[3] && bottom >= other[1])) return undefined;
  taken.push(box);
  return { text, x: middle, y: baseline };
}
