import { html, nothing, type TemplateResult } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import type { Initiative } from '../assistant';
import { $, icon, latest, withLoaderBar } from '../core';
import '../core/ui/desk.css';
import { inPieces } from '../core/lists/in-pieces';
import { ignoreTaps } from '../core/ui/steady-taps';
import { API, asText, inForm, listOf, read } from '../net';
import { perUser } from '../net/per-user';
import './commitments.css';
import { openCommitment } from './commitment-sheet';
import { dueIn, dueWords } from './due';
import { percentOf } from './percent';

// Commitments that people have made in recordings, and whether they were kept.

export interface Commitment {
  id: string;
  person_name?: string;
  content?: string;
  due?: string;
  status?: string;
  made_at_record?: string;
  evidence?: { record_id?: string }[];
}

export type Group = 'overdue' | 'pending' | 'fulfilled';

const GROUPS: [Group, string, tone: string][] = [
  ['overdue', '逾期', 'danger'],
  ['pending', '进行中', 'warn'],
  ['fulfilled', '已兑现', 'accent'],
];

/** Undefined for an abandoned commitment. */
function groupOf({ status, due }: Commitment): Group | undefined {
  if (status === 'abandoned') return undefined;
  if (status === 'fulfilled' || status === 'overdue') return status;
  const isOpen = status === 'pending' || status === 'reaffirmed';
  return isOpen && dueIn(due)?.isPast ? 'overdue' : 'pending';
}

interface RingOptions {
  paint: () => void;
  /** Reloads the whole screen. */
  reload: () => void;
  /** The drafted message about a commitment. */
  followUpOf: (commitmentId: string | undefined) => Initiative | undefined;
  /** The id of the promise that a link is about, or "overdue". */
  wanted?: string;
  signal: AbortSignal;
}

/** After this time, the rest of the screen is drawn without the commitments. */
const MOST_WAIT_MS = 2000;

/** More rows than fit the screen. */
const FIRST_ROWS = 20;

/** The chosen group, kept until the page is closed. */
let chosen: Group | undefined;

interface Portrait {
  fulfillment_rate?: number;
  total_commitments?: number;
}

/** The service's last replies, shown at once when the user returns. `all`: undefined until the commitments have been read. */
const lastReplies = perUser((): { portrait?: Portrait; all?: Commitment[] } => ({}));

/** The share of kept commitments, above the commitments themselves. */
export function commitmentRing({ paint, reload, followUpOf, wanted, signal }: RingOptions) {
  const newest = latest();
  const last = lastReplies();
  /** Undefined for a commitment that isn't listed: it was abandoned, or the service, which sends only the latest, left it out. */
  const groupWith = (id?: string) => last.all?.filter((commitment) => commitment.id === asText(id)).map(groupOf)[0];
  const of = (group: Group) => (last.all ?? []).filter((commitment) => groupOf(commitment) === group);
  const firstGroup = () => groupWith(wanted) ?? (['overdue', 'pending'] as const).find((group) => of(group).length);
  // Chosen from the next reply: the last one may not know the promise yet.
  if (wanted) chosen = undefined;
  let isReady = Boolean(wanted ? groupWith(wanted) ?? of('overdue').length : last.all);
  let hasFailed = false;
  setTimeout(() => {
    isReady = true;
    paint();
  }, MOST_WAIT_MS);

  const load = async () => {
    const isNewest = newest.begin();
    const ask = <Data extends object>(address: string) => read<Data>(address, { retries: 2, signal }).catch(() => undefined);
    const [figures, list] = await Promise.all([
      ask<Portrait>(API.aggPortrait),
      ask<{ commitments?: Commitment[] }>(API.commitmentsList),
    ]);
    if (!isNewest()) return;
    isReady = true;
    hasFailed = !list;
    const before = firstGroup();
    // After a failure, the previous data stay.
    if (figures) last.portrait = inForm(figures, { numbers: ['fulfillment_rate', 'total_commitments'] });
    if (list) last.all = listOf(list.commitments, { texts: ['id', 'person_name', 'content', 'due', 'made_at_record'] });
    if (list && !chosen) {
      chosen = firstGroup();
      const shown = $('#kx-cring-rows');
      // Its rows take the place of another group's.
      if (shown && chosen !== before) ignoreTaps(shown);
    }
    paint();
  };

  /** `areNeeded`: drafted messages can only be reached through the list of commitments. */
  const view = (areNeeded: boolean): TemplateResult | typeof nothing => {
    const { portrait, all } = last;
    if (!portrait && !all?.length) return areNeeded && !all ? html`<section class="card promises">${unread()}</section>` : nothing;
    const count = (group: Group) => of(group).length;
    const group = chosen ?? firstGroup() ?? 'fulfilled';
    const choose = (next: Group) => {
      chosen = next;
      paint();
    };
    const total = portrait?.total_commitments || GROUPS.reduce((sum, [each]) => sum + count(each), 0);
    const rate = percentOf(portrait ? portrait.fulfillment_rate : (100 * count('fulfilled')) / (total || 1));
    return html`<section class="card promises" id="kx-init-ring">
      <div class="rate">
        <svg viewBox="0 0 64 64" role="img" aria-label="承诺兑现率 ${rate}%">
          <circle cx="32" cy="32" r="27" /><circle cx="32" cy="32" r="27" pathLength="100" stroke-dasharray="${rate} 100" class="done" />
          <text x="32" y="37">${rate}%</text>
        </svg>
        <div><h2>承诺兑现率</h2><p>近 30 天${all ? ` · 已兑现 ${count('fulfilled')} / 共 ${total}` : nothing}</p></div>
      </div>
      ${all
        ? html`<div class="groups" role="group" aria-label="承诺">
          ${GROUPS.map(([each, name]) => html`<button
            type="button"
            class="chip ${each === group ? 'accent' : ''}"
            aria-pressed=${each === group}
            @click=${() => choose(each)}
          >
            ${name} ${count(each)}
          </button>`)}
          </div>`
        : nothing}
      <div id="kx-cring-rows">${rows(of(group), group)}</div>
    </section>`;
  };

  const unread = () => {
    if (!hasFailed) return html`<p class="desk-none">承诺加载中…</p>`;
    return html`<button type="button" class="desk-none" @click=${() => void withLoaderBar('正在加载', load())}>承诺没有加载出来 · 点此重试</button>`;
  };

  const rows = (shown: Commitment[], group: Group) => {
    if (!last.all) return unread();
    if (shown.length === 0) return html`<p class="desk-none">这一档暂时没有</p>`;
    // Each group has a list of its own, which begins at its top.
    return keyed(group, html`<ul>${inPieces(
      shown.map((commitment) => row(commitment, group, () => openCommitment(commitment, group, () => followUpOf(commitment.id), reload))),
      FIRST_ROWS,
    )}</ul>`);
  };

  /**
   * `isReady`: true once the commitments have been read, or the rest of the screen should no longer wait for them.
   * `isLate`: true also for any commitment as long as they haven't been read.
   */
  return {
    load,
    view,
    isReady: () => isReady,
    isUnlisted: (id?: string) => Boolean(id && last.all && !groupWith(id)),
    isLate: (id?: string) => Boolean(id && (!last.all || groupWith(id) === 'overdue')),
    areOnTime: () => last.all?.every((commitment) => groupOf(commitment) !== 'overdue') ?? false,
  };
}

function row({ person_name, content, due }: Commitment, group: Group, open: () => void): TemplateResult {
  const [, name, tone] = GROUPS.find(([each]) => each === group)!;
  const time = group === 'fulfilled' ? '' : dueWords(due, group === 'overdue' ? undefined : '逾期');
  return html`<li><button type="button" class="promise ${group}" @click=${open}>
    <span class="body">
      <span class="t"><b>${person_name || '—'}</b>：${content}</span>
      ${time && html`<small class=${group === 'overdue' && dueIn(due)!.isPast ? 'past' : ''}>${time}</small>`}
    </span>
    <span class="chip ${tone}">${name}</span>${icon('forward')}
  </button></li>`;
}
