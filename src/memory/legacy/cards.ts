/*
 * Draws the memory cards from a stored copy at once, and reads them anew from the service when
 * that copy is missing or at least a minute old. Readings and updates told by another script both
 * end in the `copy` variable, from which `paint` draws the whole view. `cards` cleans the data on
 * each paint and hands the parts to the card functions, which keep no state of their own. The
 * result of a reading is dropped if a newer one has begun, the visit has ended or the owner of the
 * data has changed meanwhile.
 */
import { html, nothing, render, svg, type TemplateResult } from 'lit-html';
import type { TopicStat } from '../../assistant';
import { App, fmtTime, latest, navigateTo, on, type Visit } from '../../core';
import { linesOf } from '../../core/legacy/digest';
import { told } from '../../core/ui/told';
import { dataOwner, listOf, loadJson, saveJson, textsOf } from '../../net';
import { withoutNulls } from '../../shell/without-nulls';
import { patternName, type Pattern } from '../pattern';
import { percentOf } from '../percent';
import './cards.css';
import { peopleCard } from './people-card';
import { readMemory, wellFormedMemory, type Digest, type Memory, type Portrait, type Thread } from './cards-data';

declare module '../../core/events' {
  interface AppEvents {
    /** A script outside the bundle has updated memory cards. */
    'memory-told': Memory;
  }
}

const FRESH_MS = 60_000;
const KEY = 'kx7.memCache.v1';

interface Copy {
  /**
   * Time in milliseconds of the last reading without a failed part. It is 0 if no reading has
   * fully succeeded, and the time of the update if a told update came before there was a copy.
   */
  at: number;
  uid: string;
  payload: Memory;
}

/** The stored copy, unless its owner is unknown or somebody else. */
function kept(): Copy | undefined {
  // An unknown owner counts as an empty string here and in `load`. The two fallbacks must stay the
  // same, or a copy stored without an owner would not be found again.
  const copy = loadJson<Copy>(KEY);
  return copy?.payload && copy.uid === (dataOwner() ?? '') ? copy : undefined;
}

/** Cards with people, the weekly digest, decisions, topics, and threads that run through several meetings. */
export function enter({ view, signal }: Visit): void {
  let copy = kept();
  let isReading = false;
  let failed = false;
  const newest = latest();

  const paint = () => {
    if (signal.aborted) return;
    const state = isReading
      ? '正在聚合所有录音…'
      : failed
        ? '加载失败，请检查网络'
        : copy
          ? `上次刷新 ${fmtTime(new Date(copy.at))}`
          : '待刷新';
    render(
      html`<div id="kx-mem-refresh" class=${isReading ? 'is-refreshing' : ''}>
          <span id="kx-mem-refresh-lab">${told(`记忆 · ${state}`)}</span>
          <button type="button" ?disabled=${isReading} @click=${() => load(true)}>重新刷新</button>
        </div>
        ${copy ? cards(copy.payload) : nothing}`,
      view,
    );
  };

  const load = async (anew = false) => {
    const isNewest = newest.begin();
    // Noted before the request and compared after it, so that data asked for under one account are
    // not stored under the next.
    const owner = dataOwner() ?? '';
    isReading = true;
    paint();
    const read = await readMemory(anew, signal);
    if (!isNewest() || signal.aborted || owner !== (dataOwner() ?? '')) return;
    isReading = false;
    // One failed part is enough to show the failure message, even though the other parts are still
    // taken over below.
    failed = Object.values(read).includes(undefined);
    // Parts that couldn't be read keep their previous data, and the copy keeps its age.
    if (Object.values(read).some(Boolean)) {
      // Failed parts are removed rather than left undefined, because spreading an undefined
      // property would overwrite the older data.
      const known = Object.fromEntries(Object.entries(read).filter(([, part]) => part));
      // After a partial failure the old time stays, or 0 without a copy. The copy then still
      // counts as old, and the next visit tries again instead of waiting for a minute to pass.
      copy = { at: failed ? (copy?.at ?? 0) : Date.now(), uid: owner, payload: { ...copy?.payload, ...known } };
      saveJson(KEY, copy);
    }
    paint();
  };

  on('people-merged', () => load(), signal);
  on(
    'memory-told',
    (told) => {
      // The order of the spreads matters: the time and the empty owner are defaults, which an
      // existing copy overrides. A told update therefore doesn't make old data look fresh. It
      // isn't stored here, but a later successful reading merges into this payload and saves both.
      copy = { at: Date.now(), uid: '', ...copy, payload: { ...copy?.payload, ...told } };
      paint();
    },
    signal,
  );
  // The stored copy is painted before the age check, so the user sees the older cards while the
  // reading runs.
  paint();
  if (!copy || Date.now() - copy.at >= FRESH_MS) void load();
}

function cards(memory: Memory): TemplateResult {
  // Nulls have to go first, since defaults in destructuring apply to undefined alone.
  const { people, topics, threads, digest, portrait } = wellFormedMemory(withoutNulls(memory));
  return html`<div class="phone-mem">
    ${peopleCard(people)}${digestCard(digest)}${portraitCard(portrait)}${topicsCard(topics)}${threadsCard(threads, digest)}
  </div>`;
}

const card = (title: string, content: unknown, note: unknown = nothing) =>
  html`<section class="card phone-mem-card">
    <h2>${title}</h2>${note === nothing ? nothing : html`<small>${note}</small>`}${content}
  </section>`;
const none = (text: string) => html`<p class="none">${text}</p>`;

function digestCard({ digest_html, patterns, coach_advice, fallback_used }: Digest): TemplateResult {
  const lines = linesOf(digest_html).slice(0, 4);
  const advice = textsOf(coach_advice).slice(0, 4);
  // Patterns alone don't fill this card: without lines and advice it stays empty, and the patterns
  // appear in the threads card.
  if (lines.length + advice.length === 0) return card('本周沉淀', none('本周还没有可沉淀的内容'));
  const count = listOf(patterns).length;
  // A count of 0 and a false flag are filtered out. Three patterns with the fallback give "图谱推理 3
  // 条 · 基于规则兜底"; if nothing is left, the empty string becomes `nothing` and the note is omitted.
  const note = [count && `图谱推理 ${count} 条`, fallback_used && '基于规则兜底'].filter(Boolean).join(' · ');
  return card(
    `本周沉淀 · ${lines.length || advice.length}`,
    html`<ul class="said">${lines.map((line) => html`<li>${line}</li>`)}</ul>
    ${advice.length ? html`<h3>本周教练建议</h3><ul>${advice.map((line) => html`<li>→ ${line}</li>`)}</ul>` : nothing}`,
    note || nothing,
  );
}

function portraitCard(portrait: Portrait): TemplateResult {
  // The `l2_` figures and the reversal rate get no default, because the texts below tell a missing
  // figure from a real 0.
  const {
    l2_total,
    l2_approved,
    l2_rejected,
    avg_todos_per_meeting = 0,
    total_meetings = 0,
    total_decisions = 0,
    fulfilled_commitments = 0,
    pending_commitments = 0,
    overdue_commitments = 0,
    abandoned_commitments = 0,
    reversed_count = 0,
    decision_reversal_rate,
  } = portrait;
  // With 5 fulfilled, 2 pending, 1 overdue and 0 abandoned, the note speaks of 8 commitments.
  // Without commitments it falls back to the number of decisions, and then to a remark that the
  // sample is too small.
  const promises = fulfilled_commitments + pending_commitments + overdue_commitments + abandoned_commitments;
  const keptNote = promises ? `基于 ${promises} 个承诺真兑现` : total_decisions ? `基于 ${total_decisions} 个决策` : '样本不足';
  // One known outcome is enough for the long form, and the other then shows as 0: a total of 8
  // with 6 approved and no rejected figure reads "重要操作 8 次 · 6 通过 / 0 拒绝".
  const passNote =
    l2_total === undefined
      ? '重要需审批'
      : l2_approved === undefined && l2_rejected === undefined
        ? `重要操作共 ${l2_total} 次`
        : `重要操作 ${l2_total} 次 · ${l2_approved ?? 0} 通过 / ${l2_rejected ?? 0} 拒绝`;
  const chip = (name: string, count: number) => html`<span class="chip"><b>${count}</b> ${name}</span>`;
  return card(
    '你的决策风格 · 真兑现 vs 真反转',
    html`<div class="rates">
      ${donut(portrait.fulfillment_rate ?? portrait.completion_rate, '兑现率', keptNote)}
      ${donut(portrait.l2_pass_rate, '重要操作通过', passNote)}
      <p><b>${avg_todos_per_meeting.toFixed(1)}</b><small>平均待办 / 场</small></p>
      <p><b>${total_meetings}</b><small>总会议数</small></p>
    </div>
    <p class="chips">
      ${chip('进行中', pending_commitments)}${chip('逾期', overdue_commitments)}
      ${chip('废弃', abandoned_commitments)}${chip('反转', reversed_count)}
    </p>
    ${position(portrait.decision_position)}
    <p class="none">只读历史趋势 · 标记完成/顺延请到助手</p>
    <button type="button" class="kx-portrait-golink" @click=${() => navigateTo('initiatives')}>去助手处理 ›</button>`,
    decision_reversal_rate === undefined ? nothing : `反转率 ${Math.round(decision_reversal_rate)}%`,
  );
}

function donut(rate: number | undefined, label: string, note: string): TemplateResult {
  const share = percentOf(rate);
  // `pathLength="100"` makes the dash units percentages of the circle. For a share of 64 the dash
  // covers 64 units, and the gap of 100 is long enough to leave the rest empty.
  return html`<figure>
    <svg viewBox="0 0 80 80" role="img" aria-label="${label} ${share}%">
      <circle cx="40" cy="40" r="32" /><circle class="done" cx="40" cy="40" r="32" pathLength="100" stroke-dasharray="${share} 100" />
      <text x="40" y="45">${share}%</text>
    </svg>
    <figcaption>${label}<small>${note}</small></figcaption>
  </figure>`;
}

function position(where: Portrait['decision_position']): TemplateResult {
  // A missing or zero sample falls back to the sentence, as shares of no decisions would say
  // nothing. If the service sent a text instead of an object, that text replaces the default.
  if (typeof where !== 'object' || !Number(where.sample))
    return none(`${(typeof where === 'string' && where) || '尾 5 分钟'} · 会议结束前做决定`);
  const parts = (
    [
      ['前段', where.early_pct],
      ['中段', where.middle_pct],
      ['后段', where.late_pct],
    ] as const
  ).map(([name, share]) => [name, percentOf(share)] as const);
  return html`<div class="position" aria-hidden="true">${parts.map(([, share]) => html`<i style="width: ${share}%"></i>`)}</div>
    <p class="none">${parts.map(([name, share]) => `${name} ${share}%`).join(' · ')} · 基于 ${where.sample} 个决策</p>`;
}

/**
 * `+` binds tighter than `||`, so `count` is used when the weighted sum is 0. Three decisions, one
 * reversal and two open commitments give 3 + 2 + 3 = 8; a topic with none of these but a count of
 * 5 scores 5.
 */
const scoreOf = ({ decision_count = 0, reversed_decisions = 0, open_commitments = 0, count = 0 }: TopicStat) =>
  decision_count + 2 * reversed_decisions + 1.5 * open_commitments || count;

function topicsCard(topics: TopicStat[]): TemplateResult {
  if (topics.length === 0) return card('话题雷达', none('话题样本不足'));
  // Sorted in a copy, because `sort` would reorder the caller's array.
  const shown = [...topics].sort((one, other) => scoreOf(other) - scoreOf(one)).slice(0, 6);
  // The lower bound of 1 prevents a division by zero when all scores are 0.
  const highest = Math.max(1, ...shown.map(scoreOf));
  // Places run clockwise from the top, since y grows downwards in SVG. With four topics, place 1
  // has the angle 0 and lies to the right of the centre, at (140 + radius, 120).
  const at = (place: number, radius: number) => {
    const angle = (2 * Math.PI * place) / shown.length - Math.PI / 2;
    return [140 + radius * Math.cos(angle), 120 + radius * Math.sin(angle)] as const;
  };
  // The highest score reaches the outer ring at 80. If it is 8, a topic with a score of 4 lies at
  // a radius of 40.
  const points = shown.map((topic, place) => at(place, (80 * scoreOf(topic)) / highest));
  const notes = [
    shown.some(({ reversed_decisions }) => reversed_decisions) && '红=反转',
    shown.some(({ avoided_by_count }) => avoided_by_count) && '⚠=被回避',
  ];
  // The labels sit at a radius of 98, outside the rings. Fields destructured for a label are
  // missing from `rest`, so one that `scoreOf` needs has to be passed back to it, as
  // `reversed_decisions` is; otherwise the printed score would differ from the plotted one.
  return card(
    '话题雷达 · 决策密度',
    html`<svg
      class="radar"
      viewBox="0 0 280 240"
      role="img"
      aria-label=${shown.map((topic) => `${topic.name} ${Math.round(scoreOf(topic))}`).join('，')}
    >
    ${[0.33, 0.66, 1].map((share) => svg`<circle class="line" cx="140" cy="120" r=${80 * share} />`)}
    <polygon points=${points.map((point) => point.join()).join(' ')} />
    ${shown.map(({ name, kind, reversed_decisions, avoided_by_count, ...rest }, place) => {
      const [x, y] = at(place, 98);
      const sign = `${avoided_by_count ? ' ⚠' : ''}${kind ? (kind === 'project' ? ' [项]' : ' [概]') : ''}`;
      return svg`<g class=${reversed_decisions ? 'turned' : ''}>
        <circle cx=${points[place]![0]} cy=${points[place]![1]} r=${reversed_decisions ? 4 : 3} />
        <text x=${x} y=${y}>${name.slice(0, 6)}${sign}<tspan
          x=${x} dy="11">${Math.round(scoreOf({ name, reversed_decisions, ...rest }))}</tspan></text>
      </g>`;
    })}
  </svg>`,
    notes.filter(Boolean).join(' · ') || nothing,
  );
}

const SEVERITIES: { [severity: string]: [name: string, width: number] } = { high: ['高', 100], medium: ['中', 70], low: ['低', 40] };

function threadsCard(threads: Thread[], digest: Digest): TemplateResult {
  const patterns = listOf(digest.patterns);
  // Patterns take precedence, and threads are shown when there are none. The title counts all
  // patterns, though at most six get a bar.
  if (patterns.length) return card(`主线 · 图谱挖出 ${patterns.length} 条模式`, patterns.slice(0, 6).map(patternBar), '点条 → 看证据');
  const shown = threads.slice(0, 4);
  if (shown.length === 0) return card('跨会议主线', none('还没有跨会议主线'));
  // Bars are relative to the longest displayed thread: 3 meetings against a maximum of 4 give 75%.
  // The 1 avoids dividing by zero.
  const most = Math.max(1, ...shown.map(({ meetings = 0 }) => meetings));
  return card(
    `跨会议主线 · ${shown.length} 条`,
    shown.map(({ name = '', meetings = 0 }) => html`<button type="button" class="thread" @click=${() => App._openTopicDrill(name)}>
    <span>◆ ${name}</span><span>${meetings} 次</span><i style="width: ${Math.round((100 * meetings) / most)}%"></i>
  </button>`),
    '点开看时间轴',
  );
}

function patternBar(pattern: Pattern): TemplateResult {
  const { kind, severity = 'low', text, evidence_record_ids = [] } = pattern;
  // `Object.hasOwn` keeps a severity such as "constructor" from finding an inherited property. An
  // unknown severity gets a dot and the width of a low one.
  const [name, width] = Object.hasOwn(SEVERITIES, severity) ? SEVERITIES[severity]! : ['·', 40];
  return html`<button type="button" class="thread ${severity}" title=${text ?? ''} @click=${() => App._openPatternDrill(pattern)}>
    <span>◆ ${patternName(kind)}</span><span>${name} · ${evidence_record_ids.length} 证据</span><i style="width: ${width}%"></i>
  </button>`;
}
