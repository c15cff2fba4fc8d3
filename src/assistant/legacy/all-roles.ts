/*
 * Runs every role on one recording through a single stream and shows a row per role in a sheet.
 * The stream mixes the events of all roles; `foldByRole` sorts each into the progress of its role,
 * and the rows are drawn from that. Nothing starts without an open recording.
 */
import { html } from 'lit-html';
import { App, toast } from '../../core';
import { API } from '../../net';
import type { StreamEvent } from '../../net/event-stream';
import { toolChip } from '../chat/bubbles';
import '../../core/ui/desk.css';
import { roleName } from '../runs/agent-run';
import { fold, nothingYet, statusOf, type RunProgress } from '../../core/answers/progress';
import { ROLES } from './role-runs';
import { workInSheet } from './work-sheet';

/**
 * A role is absent until its first event arrives.
 */
type All = { [role: string]: RunProgress };

/**
 * Any other status of a started run is shown as "进行".
 */
const STATES: { [status: string]: string } = { done: '完成', awaiting_approval: '等确认', error: '错误' };

/** Runs all roles on the open recording at once. */
export async function launchMultiRuns(): Promise<void> {
  const record = App.activeRecord;
  if (!record) return toast('先选一条录音');
  const ended = await workInSheet<All>({
    title: `并发跑 6 角色（同录音《${record.title || '当前录音'}》）`,
    icon: 'person',
    address: API.agentMultiRun,
    request: { record_id: record.id, roles: ROLES },
    begin: {},
    fold: foldByRole,
    // Rows follow `ROLES`, not the order of arrival, so they keep their places.
    content: (all) => html`<ul class="desk-rows" id="kx-multi-box">${ROLES.map((role) => cell(role, all[role]))}</ul>`,
    // One failed role makes the whole work count as failed; roles that sent nothing don't.
    hasFailed: (all) => ROLES.some((role) => all[role] && statusOf(all[role]) === 'error'),
  });
  if (ended) toast('6 角色并发跑完');
}

/** Each event names its role. */
function foldByRole(all: All, event: StreamEvent): All {
  // An event without a known role leaves the state as it was.
  const { role = '' } = (event.data ?? {}) as { role?: string };
  return ROLES.includes(role) ? { ...all, [role]: fold(all[role] ?? nothingYet, event) } : all;
}

function cell(role: string, run?: RunProgress) {
  return html`<li class="desk-row" data-role=${role}>
    <span class="od-ava role-${role}" aria-hidden="true">${roleName(role).slice(0, 1)}</span>
    <div class="body"><b>${roleName(role)}</b><p class="kx-agx-chips">${run?.steps.map(toolChip)}</p></div>
    <span class="chip">${run ? (STATES[statusOf(run) ?? ''] ?? '进行') : '等启动'}</span>
  </li>`;
}
