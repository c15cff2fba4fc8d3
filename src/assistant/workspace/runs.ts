/*
 * Lists the assistant's past runs, each with its recording, role, state and closing message.
 * `listScreen` reads them, `rowBlocks` splits them into blocks and `runRow` draws each one. The
 * rows have no buttons; `loadRuns` reads the list again.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { define, fmtWhen, iconInText, type IconName } from '../../core';
import { API, listOf } from '../../net';
import { rowBlocks } from '../row-blocks';
import { pendingOf, roleName, type RunSummary } from '../runs/agent-run';
import { listed, listScreen, readAnew } from './list-screen';

/**
 * Chip, sign and colour for each known status; an empty tone leaves the chip plain.
 */
const STATES: { [status: string]: { icon?: IconName; label: string; tone: string } } = {
  done: { icon: 'check', label: '完成', tone: 'accent' },
  awaiting_approval: { icon: 'pause', label: '等确认', tone: 'warn' },
  error: { icon: 'close', label: '错误', tone: 'danger' },
  running: { icon: 'play', label: '运行', tone: '' },
  aborted: { icon: 'blocked', label: '中止', tone: '' },
};

export const enter = listScreen<{ runs?: RunSummary[] }>({
  id: 'kx-runs-list',
  loading: '正在加载 AI 任务记录',
  address: () => API.wsRuns,
  empty: { icon: 'spark', title: '还没有 AI 任务记录', lines: ['到「AI 助手」选一个角色 → 让 AI 跑起来。'] },
  content: ({ runs }) => listed(listOf(runs), (all) => html`<div class="desk-rows">${rowBlocks(all, (block) => block.map(runRow))}</div>`),
});

define({ loadRuns: () => readAnew('runs', enter) });

export function runRow(run: RunSummary): TemplateResult {
  const { record_title = '', role = '', status = '', tool_calls = 0, artifacts = 0, created_at, final_message } = run;
  // An unknown status is shown as it came, without a sign. A missing one gives an empty label, and
  // then no chip is drawn.
  const { icon, label, tone } = STATES[status] ?? { label: status, tone: '' };
  const pending = pendingOf(run);
  // The number awaiting approval appears when it isn't 0.
  const facts = `${tool_calls} 工具调用 · ${artifacts} artifacts${pending ? ` · ${pending} 待确认` : ''} · ${fmtWhen(created_at)}`;
  const sign = icon ? html`${iconInText(icon)} ` : nothing;
  const state = label ? html`<span class="chip ${tone}">${sign}${label}</span> ` : nothing;
  // The round sign holds the first character of the role's name, or a dot if there is none. The
  // closing message is cut at 160 characters.
  return html`<li class="desk-row">
    <span class="od-ava role-${role}" aria-hidden="true">${roleName(role).slice(0, 1) || '·'}</span>
    <div class="body">
      <p class="t">${[record_title, roleName(role)].filter(Boolean).join(' · ')}</p>
      <p class="d">${state}${facts}</p>
      ${final_message ? html`<p class="more">${final_message.slice(0, 160)}</p>` : nothing}
    </div>
  </li>`;
}
