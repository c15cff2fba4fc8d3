/*
 * Opens a side sheet that lists the recordings behind a pattern, each read separately from the
 * service. Every state goes through show, which redraws the heading and replaces the list: first a
 * waiting line, then rows, a message, or an offer to try again that runs load once more. A tap on
 * a row closes the sheet and opens that recording.
 */
import { html, type TemplateResult } from 'lit-html';
import { icon, openRecord, parseTime, type Recording } from '../core';
import { openSheet } from '../core/ui/sheet';
import { unread } from '../core/ui/state';
import '../core/ui/desk.css';
import { API, read, ServiceError } from '../net';
import './memory.css';
import { patternName, type Pattern } from './pattern';
import './side-panel.css';

/**
 * Limits the requests, not the heading: with 12 ids, the heading says 12 and the first 8 are read.
 */
const MOST = 8;

/** Shows the recordings on which a pattern is based. `title` replaces the name of its kind. */
export function openEvidence({ kind, text, evidence_record_ids }: Pattern, title = patternName(kind)): void {
  const ids = evidence_record_ids?.filter(Boolean) ?? [];
  const panel = openSheet({ title, sub: text, name: 'side-panel' });
  panel.element.id = 'kx-pattern-drill';
  const show = (records: unknown) =>
    panel.update(html`<section>
      <h3 class="desk-head">证据 · ${ids.length} 段录音</h3>
      <div class="desk-rows" id="kx-pattern-records">${records}</div>
    </section>`);

  const load = async () => {
    show(message('正在加载…'));
    // Waits for all answers without rejecting, so one unreadable recording doesn't hide the
    // others.
    const answers = await Promise.allSettled(
      ids.slice(0, MOST).map(async (id) => read<Recording & { summary_title?: string }>(API.record(id), { signal: panel.signal })),
    );
    if (panel.signal.aborted) return;
    const found = answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []));
    if (found.length) return show(found.map((record) => row(record, panel.close)));
    // If every request was refused, a message without a retry is shown. A single failure of
    // another kind, such as a lost connection, is enough to offer the retry.
    const isGone = answers.every(
      (answer) => answer.status === 'rejected' && answer.reason instanceof ServiceError && answer.reason.isRefusal,
    );
    show(
      isGone
        ? message('证据 record 已不可达。')
        : unread(load, '加载证据失败。'),
    );
  };
  if (ids.length) void load();
  else show(message('这条模式没有附带证据。'));
}

const message = (text: string) => html`<p class="desk-none">${text}</p>`;

function row({ id, title, summary_title, created_at }: Recording & { summary_title?: string }, close: () => void): TemplateResult {
  const open = () => {
    close();
    void openRecord(id);
  };
  // A time that can't be parsed leaves the field empty.
  const when = parseTime(created_at)?.toLocaleString('zh-CN', { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' });
  return html`<button type="button" class="desk-row" data-rec=${id} @click=${open}>
    <span class="od-ric">${icon('document')}</span>
    <span class="body"><span class="t">${title || summary_title || '(未命名录音)'}</span><span class="d">${when ?? ''}</span></span>
    ${icon('forward')}
  </button>`;
}
