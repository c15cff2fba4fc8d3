import { html, nothing, type TemplateResult } from 'lit-html';
import { activeView, emit, icon, iconInText, latest, openRecord, parseTime, toast, withLoaderBar } from '../../core';
import { askAssistant } from '../../core/ask-controls';
import { copyText } from '../../core/copy-text';
import { hasOverlay } from '../../core/ui/overlay';
import { openPage } from '../../core/ui/page';
import { API, listOf, read } from '../../net';
import { avatar } from '../../core/ui/avatar';
import { refuseOne } from '../confirm/approvals';
import { decline } from '../confirm/decline';
import { givenUp } from '../confirm/given-up';
import { idOf } from '../confirm/groups';
import { textOf } from '../confirm/text';
import { approvalsOf, type AgentRun, type Approval, type RunSummary } from '../runs/agent-run';
import { draftOf } from '../runs/draft';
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
  const answer = await withLoaderBar('正在打开草稿', read<{ runs?: AgentRun[] }>(API.agentRunsOf(recordId), { timeoutMs: 15_000 })).catch(() => undefined);
  // A second tap has asked again, or the user has gone on.
  if (!isNewest() || activeView() !== 'todohub' || hasOverlay()) return;
  if (!answer) return toast('加载失败，请重试');
  const { ids } = givenUp;
  const openIn = (one: AgentRun) => approvalsOf(one).filter((approval) => !ids.includes(idOf({ run: one, approval })));
  const waiting = listOf(answer.runs).filter((one) => openIn(one).length);
  // The list of runs names none by an id; without a match the recording's first draft is the best guess.
  const run = waiting.find((one) => one.role === summary.role && isSameTime(one.created_at, summary.created_at)) ?? waiting[0];
  const approval = run && openIn(run)[0];
  if (!run || !approval) {
    toast('该草稿已处理或已过期');
    emit('drafts-changed');
    return;
  }
  const { to, subject } = draftOf(approval);
  const waits = { run, approval };
  const draft = { to, subject: subject || '待确认草稿', body: textOf(waits) };
  const drop = async () => {
    page.update(content(true));
    const said = await refuseOne(recordId, waits);
    // Whoever has gone on may be reading another one.
    const which = page.signal.aborted ? `「${draft.subject}」` : '';
    page.close();
    toast(which + said);
    // Also after a failure: only its answer may have been lost.
    emit('drafts-changed');
  };
  const leaveFor = (next: () => unknown) => () => {
    page.close();
    next();
  };
  /** On a slow line, whoever has dropped it can leave at once. */
  const content = (isDropping = false) => html`<div class="draft-page" ?inert=${isDropping} aria-busy=${isDropping}>
      ${addressee(approval, draft)}
      <h3>正文预览 · ${draft.subject}</h3>
      <div class="card text"><p id="od-apr-body">${draft.body || '（正文为空）'}</p></div>
      ${recordId ? html`<button type="button" class="chip" @click=${leaveFor(() => openRecord(recordId))}><span>依据：${run.record_title || '来源录音'}</span>${iconInText('forward')}</button>` : nothing}
      <button type="button" class="button primary wide" @click=${() => void copyText(`${draft.subject}\n\n${draft.body}`, '已复制 · 可粘贴到邮件/IM 发送')}>复制文本</button>
      <div class="two">
        <button type="button" class="button" @click=${leaveFor(() => askAssistant({ question: `继续编辑刚才起草的「${draft.subject}」，我想调整一下内容。`, returnView: 'todohub' }))}>继续编辑</button>
        <button type="button" class="button quiet" @click=${() => decline(waits, () => void drop())}>${isDropping ? '处理中…' : '不再需要'}</button>
      </div>
    </div>`;
  const page = openPage({ title: '发送前确认', sub: 'AI 起草 · 经确认后方可发送' }, content());
}

const isSameTime = (one?: string | number, other?: string | number) => parseTime(one)?.getTime() === parseTime(other)?.getTime();

function addressee({ tool_name, args }: Approval, { to, subject }: { to: string; subject: string }): TemplateResult {
  const email = typeof args?.email === 'string' ? args.email : '';
  return html`<div class="to">
    ${avatar(to || subject, 1)}
    <div class="body"><b>${to || '（未指定收件人）'}</b><small>${[KINDS[tool_name] ?? '草稿', email].filter(Boolean).join(' · ')}</small></div>
    <span class="chip warn">${icon('warning')}需确认</span>
  </div>`;
}
