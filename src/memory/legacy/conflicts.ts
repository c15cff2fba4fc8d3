/*
 * Lists groups of names that may mean one person and sends the user's decision on each to the
 * service. A merge or a dismissal goes through a confirmation dialog to `answer`, which marks the
 * conflict busy, posts the decision and then reloads the list. The list itself isn't edited
 * locally, so a settled conflict disappears with the next successful reading. `reload` is shared
 * between visits and points to the `load` of the latest one.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { icon, kxConfirmDialog, latest, navigateTo, type Visit } from '../../core';
import { updateBadge } from '../../core/ui/badges';
import { awaited, unread } from '../../core/ui/state';
import '../../core/ui/desk.css';
import { API, listOf, read, send } from '../../net';
import { showMerged } from '../merge';
import './conflicts.css';

// Names that may belong to the same person. The user decides.

interface Conflict {
  id: string;
  description?: string;
  candidates: { label?: string; rationale?: string; payload?: { similarity?: unknown } }[];
}

/** Reloads the newest visit. A reply may arrive after the visit in which the user decided. */
let reload = () => undefined as unknown;

export function enter({ view, signal }: Visit): void {
  const newest = latest();
  let conflicts: Conflict[] | 'loading' | 'failed' = 'loading';
  /** The state of the user's decision, by conflict. */
  const answers = new Map<string, 'busy' | { failure: string }>();

  const paint = () => {
    if (signal.aborted) return;
    const count = Array.isArray(conflicts) ? conflicts.length : 0;
    render(
      html`<div class="desk-head"><h2>同名合并确认</h2><span id="kx-conf-count">${count ? `待确认 ${count}` : nothing}</span></div>
        <div id="kx-conf-list">
          <button type="button" class="learns" title="确认后系统会自动记住你的偏好" @click=${() => navigateTo('preferences')}>
            ${icon('spark')}<span>同名合并确认会自动学习你的偏好 · <u>查看我学到的偏好 →</u></span>
          </button>
          ${list()}
        </div>`,
      view,
    );
  };

  const list = () => {
    if (conflicts === 'loading') return awaited();
    if (conflicts === 'failed') return unread(load);
    if (conflicts.length === 0)
      return html`<div class="state">${icon('person')}<strong>未发现疑似重复人物</strong><span>人物称呼都已明确，后续发现疑似重复时会在这里请你确认。</span></div>`;
    // Keyed by id, so that each card keeps its own elements when a conflict before it disappears.
    return repeat(conflicts, ({ id }) => id, card);
  };

  const load = async () => {
    const isNewest = newest.begin();
    // A list already on display stays there during a reload; the loading state replaces only an
    // earlier failure.
    if (!Array.isArray(conflicts)) conflicts = 'loading';
    paint();
    const found = await read<{ conflicts?: Conflict[] }>(API.conflictsList, { retries: 2, signal }).then(
      ({ conflicts }) => listOf(conflicts).map((conflict) => ({ ...conflict, candidates: listOf(conflict.candidates) })),
      () => 'failed' as const,
    );
    if (!isNewest() || signal.aborted) return;
    conflicts = found;
    // The new list supersedes the earlier answers, including the busy mark that an accepted
    // decision leaves behind.
    answers.clear();
    // After a failure the number is unknown, so the badge keeps its last value.
    if (found !== 'failed') updateBadge('kx-pill-conf-badge', found.length);
    paint();
  };

  const answer = async ({ id }: Conflict, address: string, body: object, failure: string): Promise<boolean> => {
    // A dialog for the same conflict may have been open twice.
    if (typeof answers.get(id) === 'string') return false;
    // Replaces an earlier failure, which removes its message and permits another try.
    answers.set(id, 'busy');
    paint();
    // Both outcomes become a boolean, so a failed request doesn't reject and callers can branch on
    // the result.
    const isAccepted = await send('POST', address, body).then(() => true, () => false);
    // On success the conflict stays busy until the reload clears it, which keeps its buttons
    // disabled while the settled card is still visible.
    if (isAccepted) void reload();
    else answers.set(id, { failure });
    paint();
    return isAccepted;
  };

  const merge = (conflict: Conflict) => {
    const names = namesOf(conflict);
    // Without any named candidate the dialog still offers one placeholder, whose index is 0.
    const choices = names.length ? names : ['候选'];
    kxConfirmDialog({
      title: `合并这 ${choices.length} 个称呼？`,
      body: '相关录音、待办和主题会归到同一个人物下，原称呼仍可用于搜索。请选择主名称：',
      choices,
      selectedIndex: 0,
      okLabel: '合并',
      // The index counts the named candidates, not all of them. With the labels none, "A" and "B",
      // choosing "B" sends 1, although it is the third candidate. Any change to `namesOf`
      // therefore changes what is sent.
      onOk: (chosen = 0) =>
        void answer(conflict, API.conflictResolve(conflict.id), { chosen_index: chosen }, '合并失败，候选人物没有变化，请重试。').then((isMerged) => {
          if (isMerged && names[chosen]) showMerged(names[chosen], names.filter((name) => name !== names[chosen]));
        }),
    });
  };

  const dismiss = (conflict: Conflict) =>
    kxConfirmDialog({
      title: '忽略这条同名合并？',
      body: '忽略后系统不会合并这些人物，并会记住你的选择。',
      okLabel: '忽略',
      danger: true,
      onOk: () => void answer(conflict, API.conflictDismiss(conflict.id), {}, '操作失败，候选人物没有变化，请重试。'),
    });

  const card = (conflict: Conflict): TemplateResult => {
    const { id, description, candidates: all } = conflict;
    const reasons = all.map(({ rationale }) => rationale).filter(Boolean).join(' · ');
    // Taken from the first candidate. A missing value becomes NaN, which hides the chip.
    const similarity = Number(all[0]?.payload?.similarity);
    const state = answers.get(id);
    const isBusy = typeof state === 'string';
    // Shows one to three person icons, even for an empty list of candidates. A similarity of up to
    // 1 is read as a fraction and a larger one as a percentage, so 0.87 and 87 both show as 87%.
    return html`<article class="card conflict" aria-busy=${isBusy}>
      <div class="who">
        ${Array.from({ length: Math.min(3, Math.max(1, all.length)) }, () => icon('person'))}
        ${Number.isNaN(similarity)
          ? nothing
          : html`<span class="chip">相似 ${Math.round(similarity <= 1 ? similarity * 100 : similarity)}%</span>`}
      </div>
      <h3>${namesOf(conflict).join('  /  ') || description || '同名待确认'}</h3>
      ${description || reasons ? html`<p>${[description, reasons].filter(Boolean).join(' — ')}</p>` : nothing}
      <div class="desk-acts">
        <button type="button" class="button primary" ?disabled=${isBusy} @click=${() => merge(conflict)}>
          合并为 ${all[0]?.label || '候选'}
        </button>
        <button type="button" class="button" ?disabled=${isBusy} @click=${() => dismiss(conflict)}>忽略</button>
      </div>
      ${typeof state === 'object' ? html`<p class="failure" role="alert">${state.failure}</p>` : nothing}
    </article>`;
  };

  // Set before the first reading, so that a decision still under way from an earlier visit
  // refreshes this one.
  reload = load;
  void load();
}

/** The candidates with a name. The service identifies the choice by its index among them. */
const namesOf = ({ candidates }: Conflict): string[] => candidates.flatMap(({ label }) => label || []);
