/*
 * Draws the mind map card and polls the service while the record has no map. `mindMapCard` starts
 * `waitFor` when no wait exists under the record's present key, and the state of that wait decides
 * what `content` shows. A map that arrives is written into the record's metadata, where the next
 * drawing finds it. There is one `wait` for the whole module, so starting a wait aborts the one
 * before. `drawMindMap` supplies boxes with positions, which are turned into SVG here.
 */
import { html, nothing, render, svg, type SVGTemplateResult, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { $, activeView, define, recordings, stateOf, type MindNode, type Recording } from '../../core';
import { aiChip } from '../../core/ui/ai-mark';
import { API, read } from '../../net';
import { foundNothing } from '../../net/found-nothing';
import { follow } from '../../pipeline';
import { langOf } from '../language/apply-translation';
import { translatedTranscript } from '../language/translations';
import { drawMindMap, LINE_HEIGHT, treeOfMinutes, type Labels, type MindBox, type MindDrawing } from '../content/mind-tree';
import { isShown, repaint, shown } from '../shown';
import { blockHead } from './block-head';

// The service makes the mind map some time after the minutes. The page polls for it while the card is on screen.

interface Wait {
  /** The record and its state. A new state starts a new wait after a failed one. */
  key: string;
  /**
   * 'late' has no text of its own: the card then falls through to a map drawn from the minutes.
   */
  state: 'waiting' | 'late' | 'failed';
  scope: AbortController;
}

/**
 * Undefined before the first wait and after one that ended with a map or because the user was
 * away.
 */
let wait: Wait | undefined;

/**
 * Transcript and summary count only as present or missing, so editing their text doesn't start a
 * new wait.
 */
function keyOf(record: Recording): string {
  return [record.id, Boolean(record.transcript), Boolean(record.summary), stateOf(record)].join('|');
}

/**
 * The counter is raised before it is compared, so the first 29 pauses last 4 s (116 s together)
 * and later ones 15 s, until eight minutes are over.
 */
const FAST_MS = 4000;
const FAST_TIMES = 30;
const SLOW_MS = 15_000;
const GIVE_UP_MS = 8 * 60_000;
const READ_MS = 25_000;

/**
 * `wait` is replaced before the first await, so a caller that goes on drawing already sees the new
 * state.
 */
async function waitFor(record: Recording): Promise<void> {
  wait?.scope.abort();
  const scope = new AbortController();
  const { signal } = scope;
  const mine: Wait = { key: keyOf(record), state: 'waiting', scope };
  wait = mine;
  let times = 0;
  // An aborted wait must not repaint over its successor. An unchanged state is skipped too, so
  // polls that find no map yet cause no redrawing.
  const tell = (state: Wait['state']) => {
    if (signal.aborted || mine.state === state) return;
    mine.state = state;
    repaint();
  };
  const answer = await follow<MindNode | 'away'>(
    async () => {
      if (!isShown(record.id) || shown.tab !== 'summary' || activeView() !== 'summary') return 'away';
      const found = await readMap(record.id).catch(() => 'failed' as const);
      // A later read that succeeds without a map sets the state back to 'waiting', which takes the
      // retry button away again.
      tell(found === 'failed' ? 'failed' : 'waiting');
      return found === 'failed' ? undefined : (found ?? 'wait');
    },
    { signal, pauseMs: () => (++times < FAST_TIMES ? FAST_MS : SLOW_MS), until: Date.now() + GIVE_UP_MS },
  );
  // `wait` already belongs to the wait that aborted this one, so it must not be cleared here.
  if (answer === 'stopped') return;
  // `wait` keeps its key here, so redrawing the same record doesn't start another eight minutes.
  if (answer === 'late') return tell(answer);
  // The next drawing of a card without a map begins a new wait. Drawn at once, a card on a legacy surface would do so without end.
  wait = undefined;
  if (answer === 'away') return;
  // The metadata are taken from the store's current record, since the `record` passed in may be
  // minutes old. Other fields of `mindmap` are kept.
  recordings.amend(record.id, ({ metadata }) => ({ metadata: { ...metadata, mindmap: { ...metadata?.mindmap, root: answer } } }));
}

/**
 * Undefined means that the reply held no map. A failure that `foundNothing` doesn't turn into a
 * reply reaches `waitFor` and counts as 'failed'.
 */
async function readMap(id: string): Promise<MindNode | undefined> {
  const asked = read<{ mindmap?: { root?: MindNode } }>(API.recordMindmap(id), { anew: true, timeoutMs: READ_MS, retries: 0 });
  const { mindmap } = await asked.catch(foundNothing);
  return mindmap?.root;
}

export function mindMapCard(record: Recording): TemplateResult {
  const root = record.metadata?.mindmap?.root;
  const labels = translatedTranscript(record)?.mind_map;
  // This must come before the drawing below, which reads `wait.state`. A failed or late wait still
  // has its key, so it isn't restarted by a mere redrawing.
  if (!root && wait?.key !== keyOf(record)) void waitFor(record);
  // The guard skips the drawing while record, root, labels and wait state are the same, so
  // ordinary repaints don't lay out the map again.
  return html`<section class="card kx-zdt-c">
    ${blockHead('map', '思维导图')}
    <div class="kx-mindmap-wrap" id="kx-sm-mindmap">
      ${guard([record.id, root, labels, wait?.state], () => content(record, root, labels))}
    </div>
  </section>`;
}

function content(record: Recording, root?: MindNode, labels?: Labels): TemplateResult {
  if (!root && wait?.state === 'waiting') return html`<p class="kx-mind-loading">导图生成中…</p>`;
  if (!root && wait?.state === 'failed') {
    // The key hasn't changed after a failure, so `mindMapCard` wouldn't start a wait by itself.
    // The repaint is needed because `waitFor` sets 'waiting' without one.
    const retry = () => {
      void waitFor(record);
      repaint();
    };
    return html`<button type="button" class="kx-mind-loading" @click=${retry}>导图加载失败 · 点此重试</button>`;
  }
  // The labels translate the service's map and don't fit the one made from the minutes, which is
  // drawn without them. The language below follows the same distinction.
  const drawing = drawMindMap(root, labels) ?? drawMindMap(treeOfMinutes(record));
  return drawing
    ? drawn(drawing, langOf(record, 'transcript', Boolean(root && labels)))
    : html`<p class="kx-mind-loading">内容不足，暂无法生成导图</p>`;
}

/** Switches between an overview that fits the phone and a readable size, centred on the tapped place. */
function enlarge(event: MouseEvent): void {
  const map = event.currentTarget as HTMLElement;
  // Measured before the class changes. A tap at 90 in a map 360 wide, enlarged to 1200, scrolls to
  // 0.25 × 1200 − 90 = 210, so the tapped place is under the finger again.
  const { left, width } = map.getBoundingClientRect();
  const place = event.clientX - left;
  map.classList.toggle('large');
  map.scrollLeft = (place / width) * map.scrollWidth - place;
}

function drawn({ root, width, height }: MindDrawing, lang: ReturnType<typeof langOf> = nothing): TemplateResult {
  // A drawing 800 units wide gets a readable width of 920 px, which the stylesheet receives as
  // `--readable`.
  const readableWidth = Math.round(width * 1.15);
  return html`${aiChip()}<div
    class="kx-mind-scroll kx-mind-fit"
    tabindex="0"
    role="img"
    aria-label="思维导图"
    style="--readable: ${readableWidth}px"
    @click=${enlarge}
  >
    <svg class="kx-mindmap-svg" lang=${lang} viewBox="0 0 ${width} ${height}" preserveAspectRatio="xMidYMid meet">
      <defs>
        <linearGradient id="kx-mm-rootg" y2="1">
          <stop offset="0" stop-color="#5b6cff" /><stop offset="1" stop-color="#22c3ee" />
        </linearGradient>
      </defs>
      ${branch(root)}
    </svg>
  </div>`;
}

/**
 * SVG paints in document order. Curves come before the boxes they join, so the boxes lie on top.
 */
function branch(node: MindBox): SVGTemplateResult {
  return svg`${node.children.map((child) => svg`${curve(node, child)}${branch(child)}`)}${box(node)}`;
}

/**
 * `x` is a box's left edge and `y` its vertical centre. From a box at x 0, width 100, y 50 to one
 * at x 140, y 20 the path is M100 50.0C120 50.0 120 20.0 140 20.0, level at both ends.
 */
function curve(from: MindBox, to: MindBox): SVGTemplateResult {
  const start = from.x + from.width;
  const middle = (start + to.x) / 2;
  const [y1, y2] = [from.y.toFixed(1), to.y.toFixed(1)];
  const path = `M${start} ${y1}C${middle} ${y1} ${middle} ${y2} ${to.x} ${y2}`;
  return svg`<path d=${path} fill="none" stroke=${to.colour} stroke-width="1.4" opacity="0.45" />`;
}

function box({ label, level, lines, font, colour, x, y, width, height }: MindBox): SVGTemplateResult {
  // Indexed by level, with entries for 0 to 2 only. The appended digits are a hex alpha, so
  // `colour` must have the form #rrggbb.
  const fill = ['url(#kx-mm-rootg)', colour, `${colour}14`][level];
  const spacing = font * LINE_HEIGHT;
  const first = y - ((lines.length - 1) * spacing) / 2;
  return svg`<g>
    <title>${label}</title>
    <rect x=${x} y=${(y - height / 2).toFixed(1)} width=${width} height=${height} rx=${level === 0 ? 12 : 9} fill=${fill}
      fill-opacity=${level === 1 ? 0.92 : 1} stroke=${level === 2 ? `${colour}55` : 'none'} />
    ${lines.map((line, index) => svg`<text
      x=${x + width / 2}
      y=${(first + index * spacing).toFixed(1)}
      text-anchor="middle"
      dominant-baseline="central"
      font-size=${font}
      font-weight=${level === 2 ? 600 : 700}
      fill=${level === 2 ? colour : '#fff'}
    >${line}</text>`)}
  </g>`;
}

declare module '../../core/app' {
  interface AppOperations {
    /** The markup of a mind map's drawing; "" when there is nothing to draw. */
    _mindTreeSvg(root?: MindNode): string;
  }
}

/**
 * The operation renders into a detached element and serialises the scrolling wrapper with its SVG.
 * The AI chip is a sibling of that wrapper and stays out, and the click handler isn't part of
 * markup.
 */
export function installMindMap(): void {
  define({
    _mindTreeSvg(root) {
      const drawing = drawMindMap(root);
      if (!drawing) return '';
      const host = document.createElement('div');
      render(drawn(drawing), host);
      return new XMLSerializer().serializeToString($('.kx-mind-scroll', host)!);
    },
  });
}
