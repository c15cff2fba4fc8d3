import { html, nothing, render, type TemplateResult } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, App, emit, icon, iconInText, kxConfirmDialog, on, recordings, type Recording, type Visit } from '../../core';
import { keepingRowFocus } from '../../core/ui/keeping-row-focus';
import { copyText } from '../../core/device/copy-text';
import type { Decision } from '../../core/drafts/decision';
import { draftOf, hasOwnText, legible, type Approval, type Draft } from '../../core/drafts/draft';
import { decisionOn } from '../../core/drafts/stored-decisions';
import { markdown } from '../../core/markdown';
import { comingRecord } from '../../core/records/coming';
import { noteUnasked } from '../../core/ui/double-tap';
import { awaited, unread } from '../../core/ui/state';
import { ignoreTaps } from '../../core/ui/steady-taps';
import { told } from '../../core/ui/told';
import { roleName } from '../runs/agent-run';
import {
  decideHere, dismissGone, dropEdit, editText, followOutcomes, goneDrafts, groups, hasSent,
  isSending, isSentAsAnother, isStillDrafting, load, shown, whyNothing,
} from './approvals';
import { attemptOn } from './attempts';
import '../../core/ui/desk.css';
import './confirm.css';
import { isLocked, refuseAll } from './decide';
import { furtherDetails } from './details';
import { draftActions, drafting, startedRuns } from './draft-actions';
import { contentOf, idOf, type ApprovalGroup } from './groups';
import { leftPlace, placesAfter, type Place } from './places';
import { decline, draftBehind, EDIT_IS_LOST, isEdited, draftText } from './text';

let places: Place[] = [];

/** The drafts of the open recording that wait for the user's decision. */
export function enter({ view, signal }: Visit): void {
  const keepSteady = steadyDrafts();
  places = [];
  const paint = () => {
    if (signal.aborted) return;
    const cards = view.querySelectorAll<HTMLElement>('.phone-confirm-card > :is(article, .left)');
    places = placesAfter(places, groups(), cards);
    keepingRowFocus(view, 'article', () => render(screen(App.activeRecord), view));
    keepSteady($('.phone-confirm-card', view)!);
  };
  on('approvals-changed', paint, signal);
  on('record-changed', () => {
    if (App.activeId && App.activeId !== shown.recordId) void load(App.activeId);
    paint();
  }, signal);
  followOutcomes(signal);
  if (App.activeId) void load(App.activeId);
  paint();
}

/** Everything that the cards list: when a draft comes or goes, also behind the user's own text, buttons move. */
function listedDrafts(): string {
  const drafts = groups().flatMap((group) => [group, draftBehind(group)]);
  return [...drafts.map((draft) => draft && idOf(draft) + contentOf(draft.approval)), ...goneDrafts().map(({ id }) => id)].join();
}

/** Ignores taps on drafts that have just appeared, for nobody can have read them, and on those that have moved. */
export function steadyDrafts(): (cards: HTMLElement) => void {
  let listed = '';
  return (cards) => {
    const before = listed;
    listed = listedDrafts();
    if (listed && !before) noteUnasked(cards);
    else if (listed !== before) ignoreTaps(cards);
  };
}

function screen(record: Recording | null): TemplateResult {
  // The list has the title before the recording itself is loaded.
  const { title } = recordings.get(App.activeId ?? '') ?? {};
  return html`<div class="confirm-head"><h2>重要操作 · 需确认</h2>${title ? html`<p>来自 ${title}</p>` : nothing}</div>
    <div class="phone-confirm-card">${record ? card(record) : comingRecord('请先选一条录音')}</div>`;
}

function card(record: Recording): TemplateResult {
  const { recordId, state, problem } = shown;
  const steps = drafting.get(record.id);
  if (steps !== undefined) return draftingState(steps);
  if (recordId !== record.id || state === 'loading') return awaited();
  if (state === 'failed') return unread(() => void load(record.id), '加载确认项失败', `网络抖动，${problem}`);
  if (isStillDrafting()) return draftingState(0);
  const waiting = groups();
  const gone = goneDrafts();
  const placeCard = ({ group, left }: Place) => {
    if (!left) return approvalCard(group);
    const own = gone.find(({ id }) => id === idOf(group));
    return own ? goneCard(own, left.height) : leftPlace(recordId, group, left);
  };
  const earlier = gone.filter(({ id }) => !places.some(({ group }) => idOf(group) === id));
  return html`${places.length > 1 ? bulkBar(waiting) : nothing}
    ${repeat(places, ({ group }) => idOf(group), placeCard)}
    ${repeat(earlier, ({ id }) => id, (one) => goneCard(one))}
    ${waiting.length > 0 ? nothing : isSending() ? awaited('正在发送…') : nothingWaits(record)}`;
}

function draftingState(steps: number): TemplateResult {
  return html`<div class="state">${icon('spark')}<strong>AI 正在起草高风险动作…</strong>
    <span>AI 正在把本次会议中需要对外发送的动作起草成草稿，完成后这里会列出需要你双确认的项（约 10–25s）。</span>
    <span>处理中 · ${steps ? `AI 已起草 ${steps} 步…` : 'AI 正在分析会议纪要并起草…'}</span></div>`;
}

function nothingWaits(record: Recording): TemplateResult {
  const todos = record.todos ?? record.metadata?.todos ?? [];
  const isImportant = todos.some(({ risk_level }) => risk_level?.toUpperCase() === 'L2');
  const { runs, refused } = shown;
  const isUndrafted = isImportant && !hasSent();
  const sentNote = `确认过的已经发出。${isImportant ? '再起草一遍时，它们可能又在里面，请留意不要重复发送。' : ''}`;
  const reason = whyNothing(startedRuns.get(record.id));
  const labels = refused.flatMap(({ label }) => label || []).slice(0, 3).join('；') + (refused.length > 3 ? ' 等' : '');
  return html`<div class="state">
    ${isUndrafted
      ? html`${icon('warning')}<strong>有重要操作待处理，但还没有 AI 草稿</strong>
          <span>这里展示的是 AI <b>起草</b>的待发动作（外部邮件 / IM / 会议）——都是草稿，不会自动发出。点下方按钮让 AI 跑一遍，它会把这些重要操作起草成可确认的草稿，你确认后才发送。</span>`
      : html`${icon('check')}<strong>${runs.length ? 'AI 跑过了，没有需要二次确认的重要操作' : '本次没有待确认的重要操作'}</strong>
          <span>${hasSent() ? sentNote : '提取出的待办都是「自动执行」或「执行前确认」，无需二次确认。'}</span>`}
    ${reason ? html`<div class="raw">${markdown(reason)}</div>` : nothing}
    ${refused.length
      ? html`<small>你已拒绝过 ${refused.length} 项对外动作（${labels}），AI 不会重复起草已拒绝的动作。<button type="button" class="link"
          @click=${() => void draftActions(record.id, true)}>改主意了？重新起草</button></small>`
      : nothing}
    ${isImportant ? html`<button type="button" class="button ${isUndrafted ? 'primary' : ''}"
      @click=${() => void draftActions(record.id)}>${icon('spark')}${isUndrafted ? '让 AI 起草这些动作' : '再起草一遍'}</button>` : nothing}
  </div>`;
}

function bulkBar(waiting: ApprovalGroup[]): TemplateResult {
  const duplicates = waiting.reduce((sum, group) => sum + group.duplicates.length, 0);
  const refuse = async () => {
    await refuseAll(shown.recordId, waiting);
    // No finger is on a card that could move: without the places, the user sees at once that nothing waits.
    places = [];
    emit('approvals-changed');
  };
  const ask = () => kxConfirmDialog({
    title: `拒绝 ${waiting.length} 个待确认${duplicates ? `（另有 ${duplicates} 份重复草稿将自动拒绝）` : ''}？`,
    body: waiting.some((group) => isEdited(idOf(group))) ? EDIT_IS_LOST : undefined,
    okLabel: '全部拒绝',
    danger: true,
    onOk: () => void refuse(),
  });
  return html`<div class="bulk"><span>${waiting.length} 个待确认${duplicates ? `（已归并 ${duplicates} 份重复）` : ''}</span>
    ${waiting.length > 1 ? html`<button type="button" @click=${ask}>全部拒绝</button>` : nothing}</div>`;
}

/** One action with its text, which can be edited, and the buttons that decide on it. */
export function approvalCard(group: ApprovalGroup): TemplateResult {
  const { approval, duplicates } = group;
  const id = idOf(group);
  const attempt = attemptOn(id);
  const decision = decisionOn(shown.recordId, id);
  const isBusy = isLocked(shown.recordId, id);
  // A screen reader may list the buttons alone: each names its draft.
  const { to, subject } = draftOf(approval);
  const about = [to, subject].filter(Boolean).join(' · ') || approval.tool_name;
  const yes = approval.risk === 'L2' ? '确认发送' : '确认';
  const label = (approved: boolean, text: TemplateResult | string) =>
    (isBusy && !decision?.reason && (decision ?? attempt)?.approved === approved ? '处理中…' : text);
  return html`<article class="card" data-approval=${approval.id} aria-busy=${isBusy}>
    ${summaryOf(group)}
    ${duplicates.length ? merged(group) : nothing}
    ${isSentAsAnother(group) ? html`<p class="problem">你确认过同样的内容，可能已经发出。请留意不要重复发送。</p>` : nothing}
    <div class="actions">
      <button type="button" class="button" aria-label="暂不发送：${about}" aria-disabled=${isBusy}
        @click=${() => isBusy || decline(group, () => void decideHere(group, false))}>${label(false, '暂不发送')}</button>
      <button type="button" class="button primary" aria-label="${yes}：${about}" aria-disabled=${isBusy}
        @click=${() => isBusy || void decideHere(group, true)}>${label(true, html`${iconInText('check')} ${yes}`)}</button>
    </div>
    ${doubtAbout(decision)}
    ${attempt?.problem
      ? html`<p class="problem" role="alert">${attempt.problem}${attempt.mayRetry
          ? html`<button type="button" @click=${() => void decideHere(group, attempt.approved)}>重试</button>`
          : nothing}</p>`
      : nothing}
  </article>`;
}

/** Says why the outcome of a decision is still open. */
export function doubtAbout(decision?: Decision): TemplateResult | typeof nothing {
  if (decision?.state !== 'unknown') return nothing;
  const { approved, reason } = decision;
  const doubt = reason ? `${reason}。一分钟后可以修改或重试` : `没有收到回复，正在确认是否已${approved ? '发出' : '撤回'}…`;
  return html`<p class="hint">${told(doubt)}</p>`;
}

/** What became of a draft whose text is left over. A user who takes a sent mail for lost would send it again by hand. */
function fateOf({ state, isGuess, reason }: Decision): string {
  if (state !== 'sent') return reason || '该草稿已处理或已过期';
  return isGuess ? '你确认过这条，可能已经发出，请留意不要重复发送' : '这条已经发出，用的是另一份正文';
}

/** A draft that is no longer offered. The user's own text can be copied. */
export function goneCard({ id, decision }: ReturnType<typeof goneDrafts>[number], height = 0): TemplateResult {
  const { subject, body = '' } = decision;
  return html`<article class="card" data-gone style="min-height: ${height}px">
    <h3>${icon('warning')}<span>${subject || '草稿'}</span></h3>
    <p class="problem">${fateOf(decision)}。你的正文还在，可以复制。</p>
    <p class="raw">${body}</p>
    <div class="actions">
      <button type="button" class="button" @click=${() => dismissGone(id, decision)}>收起</button>
      <button type="button" class="button primary" @click=${() => void copyText(body)}>复制文本</button>
    </div>
  </article>`;
}

/** Lists the copies, which are refused with the decision, except one that the card already shows. */
function merged(group: ApprovalGroup): TemplateResult {
  const { duplicates } = group;
  const hidden = duplicates.filter((draft) => draft !== draftBehind(group));
  const note = `已归并 ${duplicates.length} 份重复草稿（多个 AI 角色重复起草了同一动作）；确认或拒绝都会一并处理，重复份自动拒绝、不会多发。`;
  return hidden.length
    ? html`<details><summary>${note}</summary>${hidden.map(({ approval }) => inFull(approval))}</details>`
    : html`<p class="note">${note}</p>`;
}

/** Describes the action: its kind, its recipient and, where there is one, its text. */
function summaryOf(group: ApprovalGroup): TemplateResult {
  const { run, approval } = group;
  const { tool_name, risk, args } = approval;
  const { to, subject, body, owner } = draftOf(approval);
  switch (tool_name) {
    case 'draft_external_email':
    case 'schedule_external_meeting':
      return html`<h3>${icon('warning')}<span>${subject || tool_name} · 重要需审批</span></h3>
        <p>AI 助手（${roleName(run.role)}）起草了发给 <b>${to || '对方'}</b> 的外部沟通（草稿，不会自动发出）。必须经你<b>二次确认</b>后才发送。</p>
        ${subject ? html`<p><b>主题：</b>${subject}</p>` : nothing}
        ${further(approval, { to, subject, body })}${editor(group, 6, '✎ 可直接修改正文，确认后按你改的内容发送')}`;
    case 'draft_im_message':
      return html`<h3>${to || '同事'} · 执行前确认</h3>
        <p>AI 助手起草了 IM 消息给 <b>${to}</b>（草稿），确认后才发出。</p>
        ${further(approval, { to, body })}${editor(group, 4, '✎ 可直接修改后再发送')}`;
    case 'create_project':
      return html`<h3>登记项目「${subject}」 · 执行前确认</h3>
        <p>负责人 <b>${owner || '未定'}</b></p>
        ${further(approval, { subject, owner })}
        <p class="raw">将写入 var/kestrix/projects.json</p>`;
    default: {
      const level = risk === 'L2' ? '重要需审批' : risk === 'L1' ? '执行前确认' : '待确认';
      return html`<h3>${risk === 'L2' ? icon('warning') : nothing}<span>${tool_name} · ${level}</span></h3>
        <pre class="raw">${legible(JSON.stringify(args ?? {}, null, 1))}</pre>`;
    }
  }
}

/** `shown`: the parts of the draft that the card shows beside these. */
const further = (approval: Approval, shown: Partial<Draft>) =>
  furtherDetails(approval, shown).map(([name, text]) => html`<p class="detail"><b>${name}：</b>${text}</p>`);

/** Lines of a text on a small phone, for browsers that can't fit a field to its text: the text must be read whole before it is approved. */
const linesOf = (text: string) => text.split('\n').reduce((lines, line) => lines + 1 + Math.floor(line.length / 16), 0);

function editor(group: ApprovalGroup, rows: number, hint: string): TemplateResult {
  const id = idOf(group);
  // While a decision is being sent, perhaps by another window, its text is the one that counts.
  const text = decisionOn(shown.recordId, id)?.body ?? draftText(group);
  return html`<textarea
      class="field"
      rows=${Math.max(rows, linesOf(text))}
      style="--rows: ${rows}"
      maxlength="8000"
      aria-label="正文"
      .value=${live(text)}
      ?readonly=${isLocked(shown.recordId, id)}
      @input=${(event: Event) => editText(group, (event.target as HTMLTextAreaElement).value)}
    ></textarea>
    <p class="hint">${hint}</p>
    ${behind(group)}`;
}

/** The draft that the user's own version hides, to read or to take instead. A newer one is unfolded: its recipient may differ. */
function behind(group: ApprovalGroup): unknown {
  const draft = draftBehind(group);
  if (!draft) return nothing;
  const isNewer = idOf(draft) !== idOf(group);
  return html`<details ?open=${isNewer}>
    <summary>${isNewer ? 'AI 又写了一份新的草稿' : 'AI 写的草稿'}</summary>
    ${isNewer ? inFull(draft.approval) : bodyOf(draft.approval)}
    <button type="button" class="button wide" aria-disabled=${isLocked(shown.recordId, idOf(group))}
      @click=${() => dropEdit(group)}>改用 AI 的草稿</button>
  </details>`;
}

const bodyOf = (approval: Approval) => (hasOwnText(approval) ? html`<p class="raw">${draftOf(approval).body || '（正文为空）'}</p>` : nothing);

/** A draft that its card doesn't lead with. */
function inFull(approval: Approval): TemplateResult {
  const { to, subject, body } = draftOf(approval);
  const details = further(approval, { to, subject, body: hasOwnText(approval) ? body : '' });
  return html`<p><b>${[to, subject].filter(Boolean).join(' · ')}</b></p>${details}${bodyOf(approval)}`;
}
