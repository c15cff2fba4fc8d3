/*
 * Fills one shared sheet from a loader that the caller passes in, and supplies the chips, rows and
 * links that such content is made of. openDrill draws a loading line at once, awaits the loader,
 * then draws either its content or the reason for the failure with a retry button. The open sheet
 * and the counter of openings belong to the module, so a slow load can't replace what a later call
 * has shown.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, latest, openRecord } from '../core';
import { inPieces } from '../core/lists/in-pieces';
import { openSheet, type Sheet } from '../core/ui/sheet';
import '../core/ui/desk.css';
import { ServiceError } from '../net';
import './memory.css';

// A sheet with the details of one person or topic. The next one replaces its content.

interface Drill {
  title: string;
  sub: string;
  content: TemplateResult;
}

let sheet: Sheet | undefined;
const opening = latest();

export const closeDrill = (): void => sheet?.close();

export async function openDrill(title: string, load: () => Promise<Drill>): Promise<void> {
  // Begun before anything is awaited, so a later call makes this one outdated.
  const isNewest = opening.begin();
  // An open sheet is reused; onClose clears the variable, so the next call after closing opens a
  // new one.
  sheet ??= openSheet({ title, onClose: () => (sheet = undefined) });
  sheet.update(html`<p class="desk-none">加载中…</p>`, { title, sub: undefined });
  try {
    const { content, ...head } = await load();
    // If the user has closed the sheet meanwhile, the variable is undefined and the result is
    // dropped.
    if (isNewest()) sheet?.update(content, head);
  } catch (error) {
    const reason = error instanceof ServiceError && error.isRefusal ? error.message : '网络异常';
    if (isNewest())
      sheet?.update(
        html`<div class="state">
          ${icon('warning')}<strong>加载失败：${reason || '加载失败'}</strong>
          <button type="button" class="button primary" data-drill-retry @click=${() => openDrill(title, load)}>重试</button>
        </div>`,
      );
  }
}

/** More rows than fit the screen. */
const FIRST_ROWS = 20;

const none = (text: string) => html`<p class="none">${text}</p>`;

export const chips = (names: string[]) =>
  names.length ? html`<p class="chips">${names.map((name) => html`<span class="chip accent">${name}</span>`)}</p>` : none('暂无');

export const rows = <Entry>(entries: Entry[], empty: string, draw: (entry: Entry, index: number) => TemplateResult) =>
  entries.length ? html`<ul>${inPieces(entries.map(draw), FIRST_ROWS)}</ul>` : none(empty);

/** A row that opens its recording, if it has one. */
export function link(
  recordId: string | undefined,
  title: unknown,
  facts: unknown[],
  { late = false, more = nothing as unknown, close = closeDrill } = {},
): TemplateResult {
  // Filtered before numbering, so dots stand only between facts that are shown: ['a', '', 'b']
  // gives "a · b". A bare 0 is dropped too.
  const shown = facts.filter(Boolean).map((fact, index) => html`${index ? ' · ' : ''}${fact}`);
  const text = html`<span class="t">${title}</span><small class=${late ? 'late' : ''}>${shown}</small>${more}`;
  if (!recordId) return html`<li>${text}</li>`;
  const open = () => {
    close();
    void openRecord(recordId);
  };
  return html`<li><button type="button" class="kx-row-link" data-rec-id=${recordId} @click=${open}>${text}</button></li>`;
}
