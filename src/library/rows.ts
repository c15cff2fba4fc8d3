/*
 * Draws the rows of the library list as lit-html templates. recordRow derives source, condition
 * and facts from a Recording and ends in a tag, a retry button or a note's own actions. taskRow
 * draws local work from fields the row already carries, with up to two buttons. The retry button
 * of a recording carries only data attributes and needs a handler further up, while the buttons of
 * taskRow call the `act` they were given.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type Recording } from '../core';
import { dotted, markedLength } from '../core/text/facts';
import { isNote, recordName } from '../core/records/name';
import { currentNotes } from './contributions';
import { conditionOf, factsOf, sourceOf, type Condition, type Source } from './record-facts';
import type { TaskAction, TaskButton, TaskRow } from './task-rows';

/**
 * A source without an entry here gets no badge, and a note gets none whatever its source.
 */
const BADGES: { [source in Source]?: string } = { import: '导入', card: '卡片' };

/**
 * Only a failed recording gets a button, so `busy` and `title` matter in that case alone. `title`
 * becomes the button's description, because the label doesn't tell which recording it retries.
 */
function tagOf(condition: Condition, title: string, busy = false): TemplateResult | typeof nothing {
  switch (condition) {
    case 'silent':
      return html`<span class="kx-rl-tag w">未识别到人声</span>`;
    case 'failed':
      return html`<button
        type="button"
        class="kx-rl-task-act"
        data-act="rec-retry"
        aria-description=${title}
        ?disabled=${busy}
      >
        ${busy ? '重试中' : '重试'}
      </button>`;
    case 'processing':
      return html`<span class="kx-rl-tag w">处理中</span>`;
    case 'done':
      return nothing;
  }
}

export interface RowExtras {
  /** The recording is being reprocessed. */
  busy?: boolean;
  /** Title and excerpt of a search result, with marked matches. */
  title?: unknown;
  /**
   * Tested for truthiness, so an empty string draws no line, whereas `title` gives way to the
   * record's name only when it is null or undefined.
   */
  snippet?: unknown;
}

/** A recording. The list as a whole handles taps and swipes. */
export function recordRow(record: Recording, { busy, title, snippet }: RowExtras = {}): TemplateResult {
  const source = sourceOf(record);
  const condition = conditionOf(record);
  // A silent recording is marked like a failed one, although its tag offers no retry. The mark
  // replaces the icon's source class.
  const needs = condition === 'failed' || condition === 'silent';
  // A note shows its actions where other recordings show their condition, so currentNotes() must
  // return something whenever a note is drawn.
  const note = isNote(record);
  const { when, length, people } = factsOf(record);
  return html`<div class="kx-rl-row ${needs ? 'fail' : ''}" data-id=${record.id}>
    <div class="kx-rl-face">
      <span class="kx-rl-ic ${needs ? 'fail' : `from-${source}`}"></span>
      <button type="button" class="kx-rl-bd">
        <span class="kx-rl-t ${note ? 'kx-rl-note' : ''}">
          ${record.metadata?.pinned ? html`<span class="kx-rl-pin" role="img" aria-label="已置顶">${icon('pin')}</span>` : nothing}
          <bdi>${title ?? recordName(record)}</bdi>
          ${BADGES[source] && !note ? html`<span class="kx-imp-badge">${BADGES[source]}</span>` : nothing}
        </span>
        <span class="kx-rl-d">${dotted(when, markedLength(length), people)}</span>
        ${snippet ? html`<span class="kx-rl-snip">${snippet}</span>` : nothing}
      </button>
      ${note ? currentNotes()!.actions(record) : tagOf(condition, recordName(record), busy)}
    </div>
  </div>`;
}

/** Styles of secondary actions. A destructive action is never the prominent one. */
const QUIET: { [action in TaskAction]?: string } = { delete: 'danger', remove: 'danger', 'export-local': 'quiet' };

/** The description names the row, because several rows have the same buttons. */
const taskButton = ({ action, label }: TaskButton, title: string, isMain: boolean, run: () => void) =>
  html`<button
    type="button"
    class="kx-rl-task-act ${isMain ? '' : (QUIET[action] ?? '')}"
    data-local-act=${action}
    aria-description=${title}
    @click=${run}
  >
    ${label}
  </button>`;

/** A row of local work. `act` runs the action of one of its buttons. */
export function taskRow(row: TaskRow, act: (row: TaskRow, action: string) => void): TemplateResult {
  const { key, needs, title, made, sub, primary, secondary } = row;
  const facts = made && html`<span class="kx-rl-d">${dotted(made.when, markedLength(made.length))}</span>`;
  const copy = html`<b><bdi>${title}</bdi></b>${facts}${sub ? html`<small>${sub}</small>` : nothing}`;
  // 'export-local' loses its quiet style only as the primary button of a row that needs the user,
  // as in a rejected upload. As the secondary button of a recording to recover it stays quiet. For
  // kinds other than 'pending', `nothing` leaves out the data-kx-pending attribute altogether.
  return html`<div
    class="kx-rl-task ${needs ? 'fail' : ''}"
    data-local-key=${key}
    data-kx-pending=${row.kind === 'pending' ? row.recId : nothing}
  >
    <span class="kx-rl-task-ic">${icon(row.icon)}</span>
    ${row.kind === 'contributed' && row.open
      ? html`<button type="button" class="kx-rl-task-copy" data-pen-live="1" @click=${row.open}>${copy}</button>${icon('forward')}`
      : html`<div class="kx-rl-task-copy">${copy}</div>`}
    ${primary || secondary
      ? html`<div class="kx-rl-task-actions">
          ${[primary, secondary].map((button) => {
            if (!button) return nothing;
            const isMain = needs && button === primary && button.action === 'export-local';
            return taskButton(button, made ? `${title} ${made.when}` : title, isMain, () => act(row, button.action));
          })}
        </div>`
      : nothing}
  </div>`;
}
