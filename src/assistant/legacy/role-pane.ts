/*
 * Draws the assistant's runs on one recording: a row of role chips and, below it, the run of the
 * chosen role. The pane keeps no state of its own but reads the run with roleRun on each draw, so
 * its caller must draw it again after 'role-runs-changed'. Clicks and instructions go to
 * launchAgentRun and continueAgentRun, which change the stored run.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { $, icon, type Recording } from '../../core';
import '../../core/ui/desk.css';
import { statusOf } from '../../core/answers/progress';
import { isForInputMethod } from '../../core/ui/input-method';
import { roleName } from '../runs/agent-run';
import { continueAgentRun, launchAgentRun, roleRun, ROLES, type RoleRun } from './role-runs';
import { entriesOf, stepCounts, timeline, type RecordedRun } from './timeline';

const STATES: { [status: string]: { label: string; tone: string } } = {
  queued: { label: '排队中', tone: '' },
  running: { label: '运行中', tone: '' },
  awaiting_approval: { label: '等待批准', tone: 'warn' },
  done: { label: '完成', tone: 'accent' },
  error: { label: '错误', tone: 'danger' },
  aborted: { label: '已中止', tone: '' },
};

/** The roles that can run on a recording, and the run of the chosen one. */
export function rolePane(record: Recording | null, chosen: string, choose: (role: string) => void): TemplateResult {
  // launchAgentRun starts nothing for a role whose run goes on or has succeeded, so a click on
  // such a chip only switches the pane.
  const launch = (role: string) => {
    choose(role);
    void launchAgentRun(role);
  };
  const run = record ? roleRun(record.id, chosen) : undefined;
  return html`<div class="kx-agx-chips">
      ${ROLES.map((role) => html`<button type="button" class="chip ${role === chosen ? 'accent' : ''}" data-agent-role=${role}
        aria-pressed=${role === chosen} ?disabled=${!record} @click=${() => launch(role)}>${roleName(role)}</button>`)}
    </div>
    <div data-agent-role-pane=${chosen}>${run
      ? runView(run)
      : html`<p class="desk-none">点击上方${roleName(chosen)} chip · 启动 AI 助手</p>`}</div>`;
}

function runView(run: RoleRun): TemplateResult {
  const { role, recordId, progress, isRunning, problem, asking, wish } = run;
  // The status told by the run itself wins; the flags fill in while it has none. A status that
  // STATES lacks is shown as its own text.
  const status = statusOf(progress) ?? (isRunning ? 'running' : problem ? 'error' : '?');
  const { label, tone } = STATES[status] ?? { label: status, tone: '' };
  const mayAsk = !isRunning && (status === 'done' || status === 'awaiting_approval');
  // A lost run with an order is looked up at the service first: until then, its problem isn't final.
  const isLost = problem !== undefined && !(isRunning && wish);
  // A problem of a run still going on means that the stream failed and another way is being tried,
  // hence the added note. A lost run without entries gets no timeline, as its text for an empty
  // run would stand beside the problem.
  return html`<div class="kx-run-hero">
      <span class="od-ava role-${role}" aria-hidden="true">${roleName(role).slice(0, 1)}</span>
      <b>${wish?.outcome ?? `${roleName(role)} 视角`}</b>
      <span class="chip ${tone}">${label}</span>
    </div>
    <p class="kx-run-facts">${factsOf(progress)}</p>
    ${isLost
      ? html`<p class="kx-run-problem" role="alert">${icon('warning')}${problem}${isRunning ? ' · 降级用 buffered POST' : ''}</p>`
      : nothing}
    ${isLost && !entriesOf(progress).length ? nothing : timeline(progress, { isRunning, recordId })}
    ${asking ? html`<p class="desk-none">你：${asking}<br />AI · 再次思考…</p>` : nothing}
    ${mayAsk ? followUp(role, asking !== undefined) : nothing}`;
}

function factsOf(run: RoleRun['progress']): string {
  // The recorded count of rounds goes before the streamed one. Tokens are summed, 1200 in and 300
  // out giving 1500; a sum of zero is left out.
  const { iteration = run.iteration ?? 0, usage } = (run.snapshot ?? {}) as RecordedRun;
  const { all, made, pending } = stepCounts(run);
  const tokens = (usage?.tokens_in ?? 0) + (usage?.tokens_out ?? 0);
  return `${iteration} 轮 · ${all} 工具调用 · ${made} 产出${pending ? ` · ${pending} 待确认` : ''}${tokens ? ` · ${tokens} tokens` : ''}`;
}

/** Enter that only picks a candidate of an input method must not submit the form. */
const keepUnfinished = (event: KeyboardEvent) => event.key === 'Enter' && isForInputMethod(event) && event.preventDefault();

/** A form for a further instruction. The text is cleared once the assistant has taken it. */
function followUp(role: string, isBusy: boolean): TemplateResult {
  // continueAgentRun gives false for a blank text, a missing run or a failure; the text then stays
  // in the field for another try.
  const ask = async (event: Event) => {
    event.preventDefault();
    const field = $<HTMLInputElement>('input', event.target as HTMLElement)!;
    if (await continueAgentRun(role, field.value)) field.value = '';
  };
  // While busy, Enter can't submit either: browsers don't submit a form that way when its default
  // button is disabled.
  return html`<form class="kx-run-ask" @submit=${ask}>
    <input class="field" enterkeyhint="send" autocomplete="off" aria-label="追问 AI" placeholder="追问 AI · 让它改 / 重做 / 补充" ?readonly=${isBusy}
      @keydown=${keepUnfinished} />
    <button class="button primary" ?disabled=${isBusy}>发送</button>
  </form>`;
}
