/*
 * Draws the rows of documents and the cards of projects for the output tabs. It keeps no state and
 * reads nothing itself; a document is opened by a click on its row. Much of the code deals with
 * fields that may be missing, which are left out or replaced so that the rest can still be shown.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { fmtMonthDay, iconInText, parseTime } from '../../core';
import { listOf } from '../../net';
import { openDocument } from '../workspace/document-sheet';
import type { DocumentEntry } from '../workspace/documents';
import type { Projects } from '../workspace/projects';

/**
 * A kind that isn't listed is shown under its raw name.
 */
const KINDS: { [kind: string]: string } = { notes: '笔记', draft_im: '草稿·IM', draft_email: '草稿·邮件', sent_im: '已发·IM', sent_email: '已发·邮件' };

/**
 * The path stands in for a missing file name. Without a path there is nothing to open, so the
 * button is disabled.
 */
export function documentRow({ path, filename = path, kind = '', size = 0, mtime }: DocumentEntry): TemplateResult {
  const changed = parseTime(mtime);
  // Sizes are rounded to whole KB but never below 1: 300 bytes round to 0 and show as 1 KB, 2600
  // bytes as 3 KB. A missing size counts as 0 and also shows 1 KB.
  return html`<li>
    <button type="button" class="desk-row" ?disabled=${!path} @click=${() => void openDocument(path, kind)}>
      <span class="body">
        <span class="t">${kind ? html`<span class="chip">${KINDS[kind] ?? kind}</span> ` : nothing}${filename}</span>
        <span class="d">${changed ? fmtMonthDay(changed) : ''} · ${Math.max(1, Math.round(size / 1024))} KB</span>
      </span>
    </button>
  </li>`;
}

export function projectCards({ projects, milestone_conflict }: Projects): TemplateResult {
  return html`${milestone_conflict
    ? html`<p class="clash"><span>${iconInText('warning')} ${milestone_conflict}</span><b>去协调${iconInText('forward')}</b></p>`
    : nothing}
    <h2 class="day">进行中项目</h2>
    ${listOf(projects).map(projectCard)}`;
}

function projectCard({ name, goal, owner, progress, ...counted }: NonNullable<Projects['projects']>[number]): TemplateResult {
  // Rounded and kept within 0 to 100, so 59.6 becomes 60 and 130 becomes 100. A missing progress
  // stays undefined, which hides chip and bar, whereas a real 0 is shown as 0%.
  const percent = progress === undefined ? undefined : Math.min(100, Math.max(0, Math.round(progress)));
  const { todos, decisions, commitments, members } = counted;
  // Used only as a substitute: the number of people appears when that of the commitments is
  // missing.
  const people = members === undefined ? undefined : `参与 ${members} 人`;
  // The checks are for undefined, not for falsy values, so a count of 0 still appears as "待办 0".
  // Missing entries and an empty owner are skipped when the chips are drawn.
  const facts = [
    todos === undefined ? undefined : `待办 ${todos}`,
    decisions === undefined ? undefined : `决策 ${decisions}`,
    commitments === undefined ? people : `承诺 ${commitments}`,
    owner,
  ];
  // The chip changes its tone at 60 percent, judged on the rounded value: 59.6 already counts as
  // 60.
  return html`<article class="card">
    <h3><span>${iconInText('flag')} ${name || '(未命名)'}</span>${percent === undefined
      ? nothing
      : html`<span class="chip ${percent < 60 ? 'accent' : 'warn'}">${percent}%</span>`}</h3>
    ${goal ? html`<p>${goal}</p>` : nothing}
    ${percent === undefined
      ? nothing
      : html`<div class="progress"><span>整体进度</span><progress max="100" value=${percent}></progress><span>${percent}%</span></div>`}
    <p class="counts">${facts.map((fact) => (fact ? html`<span class="chip">${fact}</span>` : nothing))}</p>
  </article>`;
}
