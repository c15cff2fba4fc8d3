/*
 * Turns the runs of the briefing into at most three rows for the start page. Runs are first
 * reduced to one per recording, then cut to the limit, and each is drawn with its state, a few
 * counts and the beginning of its final message.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { clipped, iconInText } from '../../core';
import { pendingOf, type RunSummary } from '../runs/agent-run';

// The last runs, one of each recording, as the earlier home sums them up.

const MOST = 3;

const DONE = { label: '已完成', tone: 'accent' };
const FAILED = { label: '失败', tone: 'danger' };
/**
 * Keys are in lower case because the status is lowered before the lookup. Several words share one
 * entry, so they look the same.
 */
const STATES: { [status: string]: { label: string; tone: string } } = {
  done: DONE,
  completed: DONE,
  ok: DONE,
  running: { label: '进行中', tone: 'accent' },
  pending: { label: '待确认', tone: 'warn' },
  error: FAILED,
  failed: FAILED,
};

export function latestRuns(runs: RunSummary[]): TemplateResult[] {
  // The title stands in for a missing id.
  const keyOf = ({ record_id, record_title }: RunSummary) => record_id || record_title;
  // Keeps the first run with a given key, so the order of the input decides which one is shown.
  // Runs with neither id nor title can't be compared and all stay: A, A, B and one without a key
  // become A, B and that one.
  const isFirst = (run: RunSummary) => !keyOf(run) || runs.find((other) => keyOf(other) === keyOf(run)) === run;
  return runs.filter(isFirst).slice(0, MOST).map(row);
}

function row(run: RunSummary): TemplateResult {
  const { record_title, status = '', tool_calls, artifacts, final_message } = run;
  // An unknown status is shown as it is, without a colour. A missing one gives an empty label, and
  // the chip is left out.
  const { label, tone } = STATES[status.toLowerCase()] ?? { label: status, tone: '' };
  const pending = pendingOf(run);
  const waiting = pending && html`<b class="waiting">${pending} 待确认</b>`;
  // Counts that are 0 or missing are falsy and drop out, so the separators stand only between
  // facts that exist.
  const facts = [tool_calls && `${tool_calls} 步`, artifacts && `${artifacts} 产出`, waiting].filter(Boolean);
  return html`<li>
    <button type="button" class="desk-row" data-proto-go="outputhub">
      <span class="body">
        <span class="t">${iconInText('microphone')} ${record_title || '录音'}</span>
        ${final_message ? html`<span>${clipped(final_message.replace(/\s+/g, ' ').trim(), 56)}</span>` : nothing}
        ${facts.length ? html`<span class="d">${facts.map((fact, index) => html`${index ? ' · ' : ''}${fact}`)}</span>` : nothing}
      </span>
      ${label ? html`<span class="chip ${tone}">${label}</span>` : nothing}
    </button>
  </li>`;
}
