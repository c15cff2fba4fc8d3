/*
 * Draws a report for a chosen period and lets the user switch the period or have the report made
 * again. For each visit, enter holds a function that returns the current content: load sets it to
 * a waiting view, then to the report, a failure or a notice of too little data, and paint calls it
 * at every drawing. The period, the running regenerations and the last reports belong to the
 * module and outlast a visit. The follow-up buttons of all next steps share one state, repaint
 * through the same function and finally lead to the drafts.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { icon, isInOverlay, latest, navigateTo, toast, type Visit } from '../core';
import '../core/ui/desk.css';
import { onReturn } from '../core/moments/on-return';
import { takeWish } from '../core/places/take-wish';
import { keepingFocus } from '../core/ui/keeping-focus';
import { awaited } from '../core/ui/state';
import { API, listOf, loadItem, read, saveItem, ServiceError, textsOf, whenUserLeaves } from '../net';
import { openEvidence } from './evidence';
import { scan } from './follow-up';
import './insight.css';
import { patternName, type Pattern } from './pattern';
import { openReflection } from './reflection';

interface NextAction {
  title?: string;
  rationale?: string;
  target_kind?: string;
  target_ref?: string;
  target?: { name?: string; id_or_text?: string };
}

interface Report {
  metrics?: {
    meetings?: number;
    fulfillment_rate?: number;
    decision_reversals?: number;
    commitments_made?: number;
    top_topics?: { name: string; mentions?: number }[];
    top_collaborators?: { name: string; meetings?: number }[];
  };
  period?: { label?: string };
  patterns?: Pattern[];
  coach_advice?: string[];
  blind_spots?: string[];
  next_actions?: NextAction[];
  fallback_used?: boolean;
}

/**
 * The first number is sent to the service and is also the key of both maps below.
 */
const SPANS = [[7, '最近 7 天'], [30, '最近 30 天']] as const;

type Days = (typeof SPANS)[number][0];

/** The chosen period, kept until the page is closed. */
let days: Days = 7;

/** Reports that are being regenerated. That takes minutes, so it is requested once and continues on other screens. */
const making = new Map<Days, Promise<Report>>();

/** The last reports, for a user who returns from a recording to the place where they were reading. */
const lastShown = new Map<Days, Report>();

whenUserLeaves(() => {
  making.clear();
  lastShown.clear();
});

function makeAnew(span: Days): Promise<Report> {
  // A second request for the same period joins the running one. The comparison matters after the
  // map has been cleared: an old request that ends late must not remove a newer one for the same
  // period.
  const report =
    making.get(span) ?? read<Report>(API.aggInsight(span, true)).finally(() => making.get(span) === report && making.delete(span));
  // Set before the caller paints, so the button shows at once that the report is being made. The
  // entry is gone again before the returned promise settles, so the next paint restores the label.
  making.set(span, report);
  return report;
}

/** The report on the user's last week or month: figures, patterns and next steps. */
export function enter(visit: Visit): void {
  const { view, signal, returning } = visit;
  // A missing wish or one that isn't a number gives NaN or 0, and the period chosen last stays.
  days = (Number(takeWish(visit)) || days) as Days;
  const newest = latest();
  // A function rather than a finished template, so each paint picks up the present labels of the
  // follow-up buttons and the saved check marks.
  let content = (): TemplateResult => html``;
  const paint = () => {
    if (signal.aborted) return;
    keepingFocus(view, () => render(
      html`<div class="insight-head">
          <div class="kx-insight-toggle" role="group" aria-label="时间范围">
            ${SPANS.map(([span, name]) => html`<button
              type="button"
              class="chip ${span === days ? 'accent' : ''}"
              data-insight-win=${span}
              aria-pressed=${span === days}
              @click=${() => choose(span)}
            >
              ${name}
            </button>`)}
          </div>
          <button
            type="button"
            class="kx-insight-regen"
            aria-disabled=${making.has(days)}
            @click=${() => making.has(days) || load(true)}
          >
            ${making.has(days) ? '生成中…' : html`${icon('retry')}重新生成`}
          </button>
        </div>
        <div id="kx-insight-body" class="desk-column">${content()}</div>`,
      view,
    ));
  };
  const choose = (span: Days) => {
    days = span;
    void load();
  };
  // Kept as one constant, because load and onReturn recognise a failure by comparing with this
  // very function. Wrapping it in another function would break both checks.
  const failed = () => failure(() => load(true));
  const followUp = followUpButtons(paint, signal);
  // Without an argument, a regeneration that is already running for this period is joined, rather
  // than an ordinary report being read.
  const load = async (anew = making.has(days)) => {
    const isNewest = newest.begin();
    // Remembered, as the user may choose another period while this one is awaited; the report must
    // be stored under the period it was requested for.
    const span = days;
    // Only the ordinary read is tied to the visit's signal. A regeneration gets none, so leaving
    // the screen doesn't cancel it.
    const asked = anew ? makeAnew(span) : read<Report>(API.aggInsight(span), { retries: 2, signal });
    // On a return, the last report is shown immediately while a fresh one is read. After an
    // explicit regeneration, the waiting text is shown instead.
    const known = returning && !anew ? lastShown.get(span) : undefined;
    content = () => (known ? reportView(known, followUp) : awaited(anew ? '正在重新生成图谱报告…' : '正在生成你的图谱报告…'));
    paint();
    // Both outcomes become a function to draw, so a failed request doesn't reject load.
    const next = await asked.then(
      (report) => {
        // An answer without any fields counts as a failure and isn't stored.
        if (Object.keys(report).length === 0) return failed;
        // Stored before the check for a newer load, so a report is kept even if the user has
        // switched periods meanwhile.
        lastShown.set(span, report);
        return () => reportView(report, followUp);
      },
      // A refusal with a success status means that there is too little data for a report.
      ({ status }: ServiceError) => (status >= 200 && status < 300 ? () => gathering : failed),
    );
    // If reading fails while an earlier report is on the screen, that report stays.
    if (!isNewest() || (known && next === failed)) return;
    content = next;
    paint();
  };
  // Coming back retries only a failed screen; a report or a running load is left alone.
  onReturn(() => content === failed && load(), signal);
  void load();
}

const failure = (again: () => void) => html`<button type="button" class="state wide" @click=${again}>
  ${icon('retry')}<strong>周报还没生成</strong><span>已有内容不受影响 · 点此重试</span>
</button>`;

const gathering = html`<div class="state">
  ${icon('chart')}<strong>图谱还在沉淀，跑几次 agent 就有了。</strong><span>如果后端尚未发布该 endpoint，将在上线后自动渲染。</span>
</div>`;

type FollowUpButton = (action: NextAction, label: string) => TemplateResult;

function reportView(report: Report, followUp: FollowUpButton): TemplateResult {
  const { metrics, period, fallback_used } = report;
  const label = period?.label ?? '';
  const { meetings, fulfillment_rate: rate, decision_reversals, commitments_made } = metrics ?? {};
  // A missing figure is drawn as a dash, while 0 is kept. The rate is taken as a percentage and
  // rounded: 83.6 becomes 84%.
  const figures = [
    ['会议', meetings],
    ['兑现率', rate === undefined ? undefined : `${Math.round(rate)}%`],
    ['决策反转', decision_reversals, 'warn'],
    ['许下承诺', commitments_made],
  ] as const;
  const topics = listOf(metrics?.top_topics).slice(0, 6);
  const people = listOf(metrics?.top_collaborators).slice(0, 6);
  const patterns = bySeverity(listOf(report.patterns, { lists: ['evidence_record_ids'] }));
  const actions = listOf(report.next_actions);
  return html`
    <section class="card hero">
      <h2>${label || SPANS.find(([span]) => span === days)![1]}${fallback_used ? html`<span class="chip">基于规则兜底</span>` : nothing}</h2>
      <dl class="figures">${figures.map(([name, value, tone = '']) => html`<div class=${tone}><dd>${value ?? '—'}</dd><dt>${name}</dt></div>`)}</dl>
    </section>
    ${topics.length + people.length
      ? html`<section class="card often">
          ${counted('谈得最多', topics.map(({ name, mentions }) => [name, mentions]))}
          ${counted('合作最多', people.map(({ name, meetings }) => [name, meetings]))}
        </section>`
      : nothing}
    ${section(`你的模式 · ${patterns.length} 条`, patterns.map(patternCard))}
    ${section('教练给你', textsOf(report.coach_advice).map((text) => html`<p class="advice">${icon('spark')}${text}</p>`))}
    ${section('你可能没意识到的盲区', textsOf(report.blind_spots).map((text) => html`<p class="card">${text}</p>`))}
    ${section(`下一步行动 · ${actions.length} 项`, actions.map((action) => actionCard(action, label, followUp)))}`;
}

/**
 * Without entries, the heading is left out too.
 */
const section = (title: string, entries: TemplateResult[]) =>
  entries.length ? html`<section><h2>${title}</h2>${entries}</section>` : nothing;

const counted = (title: string, entries: [name: string, count?: number][]) =>
  entries.length
    ? html`<h3>${title}</h3><p>${entries.map(([name, count = 0]) => html`<span class="chip">${name} <b>${count}</b></span>`)}</p>`
    : nothing;

const SEVERITIES = ['high', 'medium', 'low'];

/** The most severe first; patterns without a severity last. */
function bySeverity<Rated extends { severity?: string }>(patterns: Rated[]): Rated[] {
  // indexOf gives -1 for an unknown severity, and the remainder moves that to the end: high (0 +
  // 4) % 4 = 0, medium 1, low 2, unknown (-1 + 4) % 4 = 3.
  const rank = ({ severity = '' }: Rated) => (SEVERITIES.indexOf(severity) + SEVERITIES.length + 1) % (SEVERITIES.length + 1);
  // Sorts a copy, so the array passed in keeps its order.
  return [...patterns].sort((one, other) => rank(one) - rank(other));
}

function patternCard(pattern: Pattern): TemplateResult {
  const { kind, severity = 'low', text = '', evidence_record_ids: evidence } = pattern;
  return html`<article class="card pattern ${severity}">
    <h3>${patternName(kind)}<small>${severity}</small></h3>
    <p>${text}</p>
    <div class="desk-acts">
      ${evidence?.length
        ? html`<button type="button" class="button" @click=${() => openEvidence(pattern)}>
            查看 ${evidence.length} 段证据${icon('forward')}
          </button>`
        : nothing}
      <button type="button" class="button quiet" title="让 AI 教练问你 3-4 个问题，把这个模式想透" @click=${() => openReflection(pattern)}>让我反思</button>
    </div>
  </article>`;
}

function actionCard(action: NextAction, period: string, followUp: FollowUpButton): TemplateResult {
  const { title = '', rationale = '', target_kind, target_ref, target } = action;
  // The first of these that isn't empty names the target; without one, the chip is left out and
  // the labels are more general.
  const about = target_ref || target?.name || target?.id_or_text;
  // Follow-ups get a button for drafts and calendar entries a mail link. Any other kind, also a
  // missing one, gets a check mark.
  const control = () => {
    if (target_kind === 'follow_up') return followUp(action, about ? `给「${about}」起草跟进` : '起草跟进消息');
    if (target_kind === 'calendar')
      return html`<a
        class="button"
        href=${mailTo([title || '会议', about].filter(Boolean).join(' · '), rationale)}
        title="生成一封提醒邮件，你确认后自行发送/加入日历"
      >生成提醒邮件</a>`;
    // The period's label is part of the key, so the same title under another label starts
    // unmarked.
    const key = `kx_refl_${period}|${title}`;
    const mark = ({ target }: Event) => saveItem(key, (target as HTMLInputElement).checked ? '1' : null);
    // Changing the box doesn't repaint. `live` therefore compares with the box's actual state, not
    // with the value drawn last, which may be outdated after a tap.
    return html`<label class="reflected"><input type="checkbox" .checked=${live(loadItem(key) === '1')} @change=${mark} />标记已反思</label>`;
  };
  return html`<article class="card">
    <h3>${title}</h3>
    <p>${rationale}</p>
    ${about ? html`<span class="chip">对象：${about}</span>` : nothing}
    <div class="desk-acts">${control()}</div>
  </article>`;
}

/**
 * Encoded, so that an "&" or a line break in the text can't end the subject or body early.
 */
const mailTo = (subject: string, body: string) => `mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;

/** Buttons that request follow-up drafts, and open them when they are ready. */
function followUpButtons(paint: () => void, signal: AbortSignal): FollowUpButton {
  /** The tapped button. The others wait too, because all drafts come from the same scan. */
  let tapped: { action: NextAction; isDrafted?: boolean } | undefined;
  // Called without an argument, it forgets the tapped button and makes all of them usable again.
  const change = (next?: typeof tapped) => {
    tapped = next;
    paint();
  };
  const open = () => navigateTo('initiatives', 'overdue');
  const draft = async (action: NextAction) => {
    change({ action });
    // Joins a scan that is already running, even one begun on another screen.
    const failure = await scan();
    if (signal.aborted) return;
    // Success is remembered, so from then on a tap on any of these buttons opens the drafts
    // instead of scanning again.
    change(failure ? undefined : { action, isDrafted: true });
    if (failure) toast(failure);
    // The user may have begun a reflection in the meantime. Then a second tap on the button opens the drafts.
    else setTimeout(() => signal.aborted || isInOverlay() || open(), 500);
  };
  // aria-disabled doesn't block clicks, so the handler itself ignores taps during a scan. The
  // tapped action is recognised by object identity: once a newly read report is drawn, its buttons
  // show their plain labels.
  return (action, label) => html`<button
    type="button"
    class="button"
    aria-disabled=${tapped !== undefined && !tapped.isDrafted}
    @click=${() => (tapped?.isDrafted ? open() : tapped ?? draft(action))}
  >
    ${tapped?.action !== action ? label : tapped.isDrafted ? '已生成' : '正在扫描…'}
  </button>`;
}
