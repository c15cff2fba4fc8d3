import { html, nothing, render } from 'lit-html';
import { App, fmtDur, fmtWhen, on, viewElement, type Record } from '../core';
import './minutes.css';

function paint(record: Record | null): void {
  const view = viewElement('summary');
  if (!record) {
    render(nothing, view);
    return;
  }
  const list = (title: string, items: string[]) =>
    items.length ? html`<h3>${title}</h3><ul>${items.map((item) => html`<li>${item}</li>`)}</ul>` : nothing;
  render(
    html`<article class="minutes">
      <h2>${record.title || '未命名'}</h2>
      <p class="when">${fmtWhen(record.created_at)} · ${fmtDur(record.duration_sec)}</p>
      <p>${record.summary || '纪要整理中…'}</p>
      ${list('决策', record.decisions ?? [])}
      ${list('待办', (record.todos ?? []).map((todo) => (typeof todo === 'string' ? todo : (todo.title ?? todo.task ?? ''))))}
      ${record.transcript ? html`<h3>转写</h3><p>${record.transcript}</p>` : nothing}
    </article>`,
    view,
  );
}

export function installDetail(): void {
  on('record-changed', paint);
  paint(App.activeRecord);
}
