import { html, nothing, type TemplateResult } from 'lit-html';
import { activeView, emit, icon, iconInText, latest, on, openRecord, parseTime, toast, withLoaderBar } from '../../core';
import { askAssistant } from '../../core/answers/ask-controls';
import { copyText } from '../../core/device/copy-text';
import { draftOf, legible, type Approval } from '../../core/drafts/draft';
import { decisionOn, isOffered } from '../../core/drafts/stored-decisions';
import { hasOverlay } from '../../core/ui/overlay';
import { openPage } from '../../core/ui/page';
import { avatar } from '../../core/ui/avatar';
import { decide, isLocked, readRuns } from '../confirm/decide';
import { idOf, waitingIn } from '../confirm/groups';
import { decline, textOf } from '../confirm/text';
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

/** Shows a draft that waits for the user: to copy, to go on with in the chat, or to drop. It sends nothing. */
export async function openDraft(summary: RunSummary): Promise<void> {
  const { record_id: recordId = '' } = summary;
  const isNewest = opening.begin();
  const runs = await withLoaderBar('正在打开草稿', readRuns(recordId, { timeoutMs: 15_000 })).catch(() => undefined);
  // A second tap has asked again, or the user has gone on.
  if (!isNewest() || activeView() !== 'todohub' || hasOverlay()) return;
  if (!runs) return toast('加载失败，请重试');
  const waiting = waitingIn(runs).filter((draft) => isOffered(recordId, idOf(draft)));
  // The list of runs names none by an id; without a match the recording's first draft is the best guess.
  const waits = waiting.find(({ run }) => run.role === summary.role && isSameTime(run.created_at, summary.created_at)) ?? waiting[0];
  if (!waits) {
    toast('该草稿已处理或已过期');
    emit('drafts-changed');
    return;
  }
  const { run, approval } = waits;
  const { to, subject } = draftOf(approval);
  const draft = { to, subject: subject || '待确认草稿', body: decisionOn(recordId, idOf(waits))?.body ?? textOf(waits) };
  const drop = async () => {
    const word = await decide(recordId, { ...waits, duplicates: [] }, false);
    // Whoever has gone on may be reading another one.
    const which = page.signal.aborted ? `「${draft.subject}」` : '';
    page.close();
    if (word) toast(`${which}已拒绝该草稿`);
  };
  const leaveFor = (next: () => unknown) => () => {
    page.close();
    next();
  };
  /** Its user may have decided on it elsewhere, and then come here. */
  const state = () => (isLocked(recordId, idOf(waits)) ? '处理中…' : isOffered(recordId, idOf(waits)) ? '需确认' : '已处理');
  const waitsStill = () => state() === '需确认';
  const content = () => html`<div class="draft-page">
      ${addressee(approval, draft, state())}
      <h3>正文预览 · ${draft.subject}</h3>
      <div class="card text"><p id="od-apr-body">${draft.body || '（正文为空）'}</p></div>
      ${recordId ? html`<button type="button" class="chip" @click=${leaveFor(() => openRecord(recordId))}><span>依据：${run.record_title || '来源录音'}</span>${iconInText('forward')}</button>` : nothing}
      <button type="button" class="button primary wide" @click=${() => void copyText(`${draft.subject}\n\n${draft.body}`, '已复制 · 可粘贴到邮件/IM 发送')}>复制文本</button>
      <div class="two">
        <button type="button" class="button" @click=${leaveFor(() => askAssistant({ question: `继续编辑刚才起草的「${draft.subject}」，我想调整一下内容。`, returnView: 'todohub' }))}>继续编辑</button>
        <button type="button" class="button quiet" aria-disabled=${!waitsStill()} @click=${() => waitsStill() && decline(waits, () => void drop())}>不再需要</button>
      </div>
    </div>`;
  const page = openPage({ title: '发送前确认', sub: 'AI 起草 · 经确认后方可发送' }, content());
  on('approvals-changed', () => page.update(content()), page.signal);
}

const isSameTime = (one?: string | number, other?: string | number) => parseTime(one)?.getTime() === parseTime(other)?.getTime();

function addressee({ tool_name, args }: Approval, { to, subject }: { to: string; subject: string }, state: string): TemplateResult {
  return html`<div class="to">
    ${avatar(to || subject, 1)}
    <div class="body"><b>${to || '（未指定收件人）'}</b><small>${[KINDS[tool_name] ?? '草稿', legible(args?.email)].filter(Boolean).join(' · ')}</small></div>
    <span class="chip warn">${state === '需确认' ? icon('warning') : nothing}${state}</span>
  </div>`;
}
