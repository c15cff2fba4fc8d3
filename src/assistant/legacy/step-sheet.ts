/*
 * Opens a sheet on one step of a run and redraws it as its document and its draft arrive. The
 * closure in openStep holds what changes, and draw renders all of it again each time.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, on } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { followOutcomes, load, shown } from '../confirm/approvals';
import { oneDraft } from '../confirm/one-draft';
import type { Step } from '../../core/answers/progress';
import { openDocument, readDocument } from '../workspace/document-sheet';
import { levelOf } from './levels';
import { argumentsOf, markOf } from './step-texts';
import './timeline.css';

/** Shows a finished step of a run: its arguments, its output and, where it waits for approval, its draft. */
export function openStep(step: Step, recordId?: string): void {
  const { name, risk, path } = step;
  let text = '加载中…';
  let wasWaiting = false;
  const draw = () => {
    const card = step.isPending && recordId ? oneDraft(recordId, (id) => id.endsWith(` appr_${step.id}`)) : undefined;
    // Once the draft has been shown, its absence from a ready list means that it no longer waits,
    // so the sheet closes. Before that, a missing card may just not be loaded yet.
    if (wasWaiting && !card && shown.state === 'ready') return sheet.close();
    wasWaiting ||= card !== undefined;
    sheet.update(html`${details(step)}${isReadable(path) ? html`<h3>Artifact 内容</h3><pre>${text}</pre>` : nothing}${card ?? nothing}`);
  };
  // Opened empty because draw needs the sheet to exist.
  const sheet = openSheet({ title: name, sub: `${levelOf(risk).long} · ${markOf(step)}`, name: 'step-sheet' }, nothing);
  draw();
  if (path && isReadable(path)) {
    void readDocument(path)
      .then((content) => (text = content), () => (text = '（读取失败）'))
      .then(draw);
  }
  // Listening starts before the load, so no change during it is missed; the signal of the sheet
  // ends the listening.
  if (step.isPending && recordId) {
    on('approvals-changed', draw, sheet.signal);
    followOutcomes(sheet.signal);
    void load(recordId);
  }
}

const isReadable = (path = '') => /\.(md|json|txt)$/i.test(path);

function details({ args, output, path }: Step): TemplateResult {
  const called = argumentsOf(args);
  return html`<h3>工具入参</h3>
    <pre>${Object.keys(called).length ? JSON.stringify(called, null, 2) : '（无入参）'}</pre>
    <h3>工具产出</h3>
    <pre>${output || '—'}</pre>
    ${path
      ? html`<button type="button" class="button wide" @click=${() => void openDocument(path)}>${icon('document')}打开已保存的文档</button>`
      : nothing}`;
}
