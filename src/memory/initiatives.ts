import { html, nothing, render, type TemplateResult } from 'lit-html';
import { briefing, type Initiative } from '../assistant';
import { $, icon, latest, on, toast, type IconName, type Visit } from '../core';
import { updateBadge } from '../core/ui/badges';
import '../core/ui/desk.css';
import { drawUntil, inPieces } from '../core/lists/in-pieces';
import { longList } from '../core/lists/long-list';
import { onReturn } from '../core/moments/on-return';
import { takeWish } from '../core/places/take-wish';
import { keepingRowFocus } from '../core/ui/keeping-row-focus';
import { steadyTaps } from '../core/ui/steady-taps';
import { whenUserLeaves } from '../net';
import { commitmentRing } from './commitments';
import {
  adopt, channelName, copyFollowUp, dismiss, followUpKey, followUpText, generatedText, isAbout, isScanning, scan,
} from './follow-up';
import './initiatives.css';
import { typed } from '../core/ui/typed';
import { awaited, unread } from '../core/ui/state';

// Follow-up messages that the service has drafted.

const OVERDUE = 'follow_up_overdue_commitment';

const KINDS: { [kind: string]: [name: string, picture: IconName] } = {
  [OVERDUE]: ['催逾期承诺', 'clock'],
  follow_up: ['主动跟进', 'send'],
  avoidance_escalation: ['回避升级', 'person'],
  reaffirm_stale_decision: ['决策重申', 'retry'],
  broken_commitment: ['承诺违约', 'unlinked'],
  recurring_avoidance: ['反复回避', 'person'],
  person_attitude: ['人物态度', 'person'],
  communication_style: ['沟通风格', 'chat'],
};

/** True after the automatic scan, which runs once if the list is empty. */
let hasScanned = false;
whenUserLeaves(() => (hasScanned = false));

/** Reloads the newest visit. A change may end after the visit in which it was made. */
let reload = async () => {};

/** How far the commitments, which scroll by themselves, were scrolled in the last visit. */
let commitmentsTop = 0;

const LEAVE_MS = 400;
const READ_MS = 600;
const SAID_MS = 2400;

/** More cards than fit the screen. */
const FIRST_CARDS = 8;

type State = 'loading' | 'loaded' | 'failed';

export function enter(visit: Visit): void {
  const { view, signal } = visit;
  const commitments = () => $('.promises ul', view);
  // Before `longList` removes them.
  signal.addEventListener('abort', () => (commitmentsTop = commitments()?.scrollTop ?? 0));
  const returnToPlace = longList(visit);
  const newest = latest();
  const keepSteady = steadyTaps();
  const known = () => briefing.now?.inits ?? [];
  let all = known();
  let state: State = 'loading';
  /** The temporary text of the last tapped button, by card. */
  const said = new Map<string, { button: string; text: string; busy?: boolean }>();
  const leaving = new Set<string>();
  /** Whether an action is under way. Its card stays until it has ended; then the list is read again. */
  const isActing = () => [...said.values()].some(({ busy }) => busy);

  /** Messages about overdue commitments are shown with these, not in the list below. */
  const isAnyFolded = () => all.some(({ kind, target }) => kind === OVERDUE && ring.isLate(target?.commitment_id));
  /** Nothing else leads to messages about commitments that aren't listed. */
  const isCard = ({ kind, target }: Initiative) => kind !== OVERDUE || ring.isUnlisted(target?.commitment_id);

  const paint = () => {
    if (signal.aborted) return;
    const shown = all.filter(isCard);
    // The list below would jump down when the commitments arrive.
    if (!ring.isReady()) return render(awaited(), view);
    keepingRowFocus(view, 'article, .promises, .promises li', () => render(
      html`<div class="init-root">
        ${ring.view(isAnyFolded())}
        <div class="desk-head">
          <h2>待跟进的事 <small id="kx-init-count">${shown.length ? `待处理 ${shown.length}` : nothing}</small></h2>
          <button type="button" id="kx-init-scan" aria-disabled=${isScanning()} @click=${scanByHand}>
            ${isScanning() ? '扫描中…' : '手动扫一次'}
          </button>
        </div>
        <div id="kx-init-list">${list(shown)}</div>
      </div>`,
      view,
    ));
    const cards = $('#kx-init-list', view)!;
    // The commitments above may have become fewer.
    keepSteady(cards, [cards.offsetTop, ...shown.map(({ id }) => id)].join());
    if (shown.length) returnToPlace();
  };

  const load = async () => {
    // The change also concerns a newer visit, or the assistant's tab, which lists these messages too.
    if (signal.aborted) return reload === load ? void briefing.refreshInitiatives() : reload();
    state = 'loading';
    paint();
    await renew();
  };
  /** Reads everything again. What is known stays on the screen meanwhile, and after a failure. */
  const renew = async () => {
    const isNewest = newest.begin();
    void ring.load();
    const isRead = await briefing.refreshInitiatives();
    if (!isNewest() || signal.aborted) return;
    if (isRead) {
      if (!isActing()) all = known();
      state = 'loaded';
      updateBadge('kx-bb-init-badge', all.filter(isCard).length);
    } else if (state === 'loading') state = 'failed';
    if (isRead && all.length === 0 && !hasScanned) {
      const scanned = scan();
      paint();
      hasScanned = !(await scanned);
      // Goes on also if a return has begun a newer read meanwhile: that one may have failed.
      if (signal.aborted) return;
      if (hasScanned) return load();
      // Without a completed scan, the list may be incomplete.
      state = 'failed';
    }
    paint();
  };
  const ring = commitmentRing({
    paint,
    reload: load,
    followUpOf: (id) => known().find((initiative) => initiative.kind === OVERDUE && isAbout(id, initiative)),
    wanted: takeWish(visit),
    signal,
  });

  const scanByHand = async () => {
    if (isScanning()) return;
    const scanned = scan();
    paint();
    const failure = await scanned;
    if (failure && !signal.aborted) toast(failure);
    await load();
  };

  /** Removes the card and reloads the list. */
  const leave = ({ id }: Initiative) => {
    leaving.add(id);
    paint();
    setTimeout(() => {
      all = known();
      leaving.delete(id);
      said.delete(id);
      void load();
    }, LEAVE_MS);
  };
  const act = async (initiative: Initiative, button: string, work: Promise<string | undefined>, done: string) => {
    const say = (text: string, busy: boolean) => {
      const now = { button, text, busy };
      said.set(initiative.id, now);
      paint();
      // Afterwards the button shows its label again.
      if (!busy) setTimeout(() => said.get(initiative.id) === now && said.delete(initiative.id) && paint(), SAID_MS);
    };
    say('处理中…', true);
    const failure = await work;
    say(failure ?? done, !failure && button !== 'edit');
    // Only the reply may have been lost.
    if (failure && button !== 'edit') void load();
    if (!failure && button === 'adopt') setTimeout(() => leave(initiative), READ_MS);
    if (!failure && button === 'dismiss') leave(initiative);
  };

  const list = (shown: Initiative[]): TemplateResult => {
    if (shown.length) return html`${inPieces(shown.map(block), FIRST_CARDS, shown.map(({ id }) => id))}`;
    if (isScanning()) return awaited('正在扫描图谱 · 找需要主动跟进的事…');
    if (all.length === 0 && state === 'loading') return awaited();
    if (all.length === 0 && state === 'failed') return unread(load);
    if (isAnyFolded()) return html`<p class="desk-none">逾期承诺的跟进草稿已并入上方「逾期」列表，点对应承诺行即可展开并采用。</p>`;
    return html`<div class="state">
      ${icon('mail')}<strong>图谱里没有需要主动跟进的事</strong>${ring.areOnTime() ? html`<span>承诺都按节奏推进，干得漂亮。</span>` : nothing}
    </div>`;
  };

  const block = (one: Initiative) => html`<div class="row-block of-card">${card(one)}</div>`;

  const card = (initiative: Initiative): TemplateResult => {
    const { id, kind = '', title = '', rationale = '', target, suggested_channel: channel } = initiative;
    const [name, picture] = Object.hasOwn(KINDS, kind) ? KINDS[kind]! : [kind, 'send' as const];
    const about = target?.person_name || target?.topic_name;
    const now = said.get(id);
    const button = (which: string, label: string, look: string, tap: () => void) =>
      html`<button
        type="button"
        class="button ${look}"
        data-init-act=${which}
        aria-disabled=${now?.busy ?? false}
        @click=${() => now?.busy || tap()}
      >
        ${now?.button === which ? now.text : label}
      </button>`;
    return html`<article class="card init ${leaving.has(id) ? 'kx-init-gone' : ''}" data-init=${id}>
      <div class="lead">
        <span class="od-ric">${icon(picture)}</span>
        <div>
          <h3>${title}${about ? html` <span>→ ${about}</span>` : nothing}</h3>
          <p>${name}${channel ? ` · 建议 ${channelName(channel)}` : ''} · ${rationale}</p>
        </div>
      </div>
      <details ?open=${typed.has(followUpKey(initiative))}>
        <summary>展开草稿（${generatedText(initiative).length} 字）</summary>
        <textarea
          class="field"
          rows="6"
          aria-label="草稿"
          .value=${followUpText(initiative)}
          @input=${typed.keep(followUpKey(initiative))}
        ></textarea>
      </details>
      <div class="desk-acts">
        ${button('adopt', '采用 · 复制并标已发', 'primary', () => void act(initiative, 'adopt', adopt(initiative), '✓ 已复制并标已发'))}
        ${button('edit', '编辑后复制', '', () => void act(initiative, 'edit', copyFollowUp(initiative), '✓ 已复制'))}
        ${button('dismiss', '忽略', 'quiet', () => void act(initiative, 'dismiss', dismiss(initiative), '已忽略'))}
      </div>
    </article>`;
  };

  reload = load;
  on('people-merged', load, signal);
  on('sent-elsewhere', load, signal);
  on('new-day', load, signal);
  onReturn(renew, signal);
  void load();
  const left = visit.returning && commitments();
  if (!left) return;
  drawUntil(() => left.scrollHeight - left.clientHeight >= commitmentsTop, view);
  left.scrollTop = commitmentsTop;
}
