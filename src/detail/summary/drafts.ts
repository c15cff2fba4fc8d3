/*
 * Draws the card of agent drafts that wait for the user's confirmation. Runs are read per
 * recording, their pending approvals are collected, and those no longer offered are left out. The
 * card takes its runs from `furtherData`, while `pendingDrafts` awaits a read of its own; both
 * pass through `waitingIn` and so apply the same filter.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { beginningOf, icon, iconInText, navigateTo, on, type Recording } from '../../core';
import { approvalsOf, draftOf, type Approval } from '../../core/drafts/draft';
import { draftId, isOffered } from '../../core/drafts/stored-decisions';
import { API, listOf, read } from '../../net';
import { furtherData, renewFurtherData } from '../further-data';
import { blockHead } from './block-head';

// Drafts that the service's agents have prepared for a recording. They are sent only after the user's approval.

const KINDS: { [tool: string]: string } = {
  draft_external_email: '邮件',
  draft_im_message: 'IM',
  create_project: '项目',
  schedule_meeting: '会议',
};

/**
 * With five waiting drafts the card has three draft rows and a fourth row that counts the other 2.
 */
const SHOWN = 3;

type ListedRun = { id: string; pending_approvals?: unknown[] };

const runsOf = async (id: string) => listOf((await read<{ runs?: ListedRun[] }>(API.agentRunsOf(id), { retries: 2 })).runs);

/**
 * A draft is looked up by its run's id and its own id together, within the recording.
 */
const waitingIn = (id: string, runs: ListedRun[]): Approval[] =>
  runs.flatMap((run) => approvalsOf(run).filter((draft) => isOffered(id, draftId(run.id, draft.id))));

export const pendingDrafts = async (id: string) => waitingIn(id, await runsOf(id));

const knownRuns = furtherData(({ id }) => runsOf(id));

export function draftsCard(record: Recording): TemplateResult | typeof nothing {
  // Until the runs are known the list is empty, so there is no card rather than a loading state.
  const waiting = waitingIn(record.id, knownRuns(record) ?? []);
  if (waiting.length === 0) return nothing;
  // The rows of drafts and the row with the remaining count all lead to the same page.
  const row = (content: TemplateResult) =>
    html`<li><button type="button" class="r" data-zdt="confirmrow" @click=${() => navigateTo('confirm')}>${content}</button></li>`;
  return html`<section class="card kx-zdt-c" data-zdt-draftwrap>
    ${blockHead('send', '待发邮件')}
    <ul data-zdt-draftrows>
      ${waiting.slice(0, SHOWN).map((draft) =>
        row(html`<span class="rbody">
            <span class="t">${KINDS[draft.tool_name] ?? '草稿'} · ${beginningOf(draftOf(draft).subject || '待确认草稿', 18)}</span>
            <small>AI 已起草 · 待确认</small>
          </span>
          <span class="chip warn">待确认</span>${icon('forward')}`))}
      ${waiting.length > SHOWN ? row(html`<span class="rbody">还有 ${waiting.length - SHOWN} 条待确认${iconInText('forward')}</span>`) : nothing}
    </ul>
  </section>`;
}

on('drafts-changed', renewFurtherData);
