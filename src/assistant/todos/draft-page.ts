import { html, nothing, type TemplateResult } from 'lit-html';
import { $, activeView, clipped, emit, icon, iconInText, latest, on, openRecord, parseTime, toast, withLoaderBar } from '../../core';
import { askAssistant } from '../../core/answers/ask-controls';
import { copyText } from '../../core/device/copy-text';
import { draftOf, legible, type Approval } from '../../core/drafts/draft';
import { decisionOn, isOffered } from '../../core/drafts/stored-decisions';
import { noteUnasked } from '../../core/ui/double-tap';
import { hasOverlay } from '../../core/ui/overlay';
import '../../core/ui/action-row.css';
import { openPage } from '../../core/ui/page';
import { openSheet } from '../../core/ui/sheet';
import { awaited } from '../../core/ui/state';
import { avatar } from '../../core/ui/avatar';
import { followOutcomes, load, shown } from '../confirm/approvals';
import { decide, isLocked, offeredGroups, readRuns } from '../confirm/decide';
import { actionsIn, idOf, waitingIn, type PendingDraft } from '../confirm/groups';
import { oneDraft } from '../confirm/one-draft';
import { doubtAbout, steadyDrafts } from '../confirm/screen';
import { decline, draftText } from '../confirm/text';
import type { RunSummary } from '../runs/agent-run';
import './draft-page.css';

const KINDS: { [tool: string]: string } = {
  draft_external_email: '邮件',
  draft_im_message: 'IM 消息',
  create_project: '项目',
  schedule_meeting: '会议邀请',
  schedule_external_meeting: '会议邀请',
};

const opening = latest();

const HEAD = { title: '发送前确认', sub: 'AI 起草 · 经确认后方可发送' };

function tellGone(): void {
  toast('该草稿已处理或已过期');
  emit('drafts-changed');
}

/**
 * Shows a draft that waits for a decision: to copy it, to change it in the chat, or to refuse it. It is approved on the
 * confirm screen of its recording, or here if it has none. With `isAny`, the user chooses one if several wait.
 */
export async function openDraft(summary: RunSummary, isAny = false): Promise<void> {
  const { record_id: recordId = '' } = summary;
  const isNewest = opening.begin();
  const runs = await withLoaderBar('正在打开草稿', readRuns(recordId, { timeoutMs: 15_000 })).catch(() => undefined);
  // The draft was opened again by a second tap, or the user has left the list.
  if (!isNewest() || activeView() !== 'todohub' || hasOverlay()) return;
  if (!runs) return toast('加载失败，请重试');
  const offered = isAny ? offeredGroups(recordId, actionsIn(runs)) : [];
  if (offered.length > 1) return listDrafts(offered);
  const waiting = waitingIn(runs).filter((draft) => isOffered(recordId, idOf(draft)));
  // Runs in the list have no ids. Without a match by role and time, the first draft of the recording is the best guess.
  const pending = waiting.find(({ run }) => run.role === summary.role && isSameTime(run.created_at, summary.created_at)) ?? waiting[0];
  if (!pending) return tellGone();
  if (!recordId) return openWithoutRecording(pending);
  const { run, approval } = pending;
  const { to, subject } = draftOf(approval);
  const draft = { to, subject: subject || '待确认草稿', body: decisionOn(recordId, idOf(pending))?.body ?? draftText(pending) };
  const refuse = async () => {
    const decision = await decide(recordId, { ...pending, duplicates: [] }, false);
    // With this page closed, the toast names its draft: another one may be open.
    const name = page.signal.aborted ? `「${draft.subject}」` : '';
    page.close();
    if (decision) toast(`${name}已拒绝该草稿`);
  };
  const leaveFor = (next: () => unknown) => () => {
    page.close();
    next();
  };
  const edit = () =>
    askAssistant({ question: `继续编辑刚才起草的「${draft.subject}」，我想调整一下内容。`, returnView: 'todohub' });
  /** Read before the draft was, and may lack it. */
  const earlier = shown.runs;
  /** True once the service no longer lists the draft: another device has decided on it. */
  const isGone = () => shown.recordId === recordId && shown.state === 'ready' && shown.runs !== earlier
    && !waitingIn(shown.runs).some((draft) => idOf(draft) === idOf(pending));
  /** The draft may have been decided on elsewhere, while this page was open. */
  const state = () => {
    if (isLocked(recordId, idOf(pending))) return '处理中…';
    return isOffered(recordId, idOf(pending)) && !isGone() ? '需确认' : '已处理';
  };
  const isPending = () => state() === '需确认';
  const content = () => html`<div class="draft-page">
      ${addressee(approval, draft, state())}
      ${doubtAbout(decisionOn(recordId, idOf(pending)))}
      <h3>正文预览 · ${draft.subject}</h3>
      <div class="card text"><p id="od-apr-body">${draft.body || '（正文为空）'}</p></div>
      <button type="button" class="chip"
        @click=${leaveFor(() => openRecord(recordId))}><span>依据：${run.record_title || '来源录音'}</span>${iconInText('forward')}</button>
      <button type="button" class="button primary wide"
        @click=${() => void copyText(`${draft.subject}\n\n${draft.body}`, '已复制 · 可粘贴到邮件/IM 发送')}>复制文本</button>
      <div class="two">
        <button type="button" class="button" @click=${leaveFor(edit)}>继续编辑</button>
        <button type="button" class="button quiet" aria-disabled=${!isPending()}
          @click=${() => isPending() && decline(pending, () => void refuse())}>不再需要</button>
      </div>
    </div>`;
  const page = openPage(HEAD, content());
  // It may open seconds after the tap, while the user goes on ticking todos: no mail may be refused unread.
  noteUnasked($('.page-body', page.element)!);
  on('approvals-changed', () => page.update(content()), page.signal);
  void load(recordId, true);
  followOutcomes(page.signal);
}

/** Lists drafts without the buttons that decide on them: a second tap would decide on the next one, unread. */
function listDrafts(drafts: PendingDraft[]): void {
  const row = (draft: PendingDraft) => {
    const { to, subject, body } = draftOf(draft.approval);
    const label = [subject, to, clipped(body, 30)].filter(Boolean).join(' · ');
    const open = () => {
      sheet.close();
      void openWithoutRecording(draft);
    };
    return html`<button type="button" class="action-row" @click=${open}>${icon('mail')}${label}</button>`;
  };
  const sheet = openSheet(HEAD, html`${drafts.map(row)}`);
}

/** Shows a draft of the general chat with the buttons that decide on it. */
async function openWithoutRecording(draft: PendingDraft): Promise<void> {
  const page = openPage(HEAD, awaited());
  await load('');
  if (page.signal.aborted) return;
  const cardNow = () => oneDraft('', (id) => id === idOf(draft));
  // Decided on elsewhere since the list was read.
  if (shown.state === 'ready' && !cardNow()) {
    page.close();
    return tellGone();
  }
  const keepSteady = steadyDrafts();
  const paint = () => {
    const card = cardNow();
    // Not the whole page: taps would reach the todos beneath it.
    keepSteady($('.page-body', page.element)!);
    if (card || shown.state !== 'ready') page.update(card ?? awaited());
    else page.close();
  };
  on('approvals-changed', paint, page.signal);
  on('drafts-changed', () => void load('', true), page.signal);
  followOutcomes(page.signal);
  paint();
}

const isSameTime = (one?: string | number, other?: string | number) => parseTime(one)?.getTime() === parseTime(other)?.getTime();

function addressee({ tool_name, args }: Approval, { to, subject }: { to: string; subject: string }, state: string): TemplateResult {
  const facts = [KINDS[tool_name] ?? '草稿', legible(args?.email)].filter(Boolean).join(' · ');
  return html`<div class="to">
    ${avatar(to || subject, 1)}
    <div class="body"><b>${to || '（未指定收件人）'}</b><small>${facts}</small></div>
    <span class="chip warn">${state === '需确认' ? icon('warning') : nothing}${state}</span>
  </div>`;
}
