import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, App, define, fmtDur, fmtWhen, icon, on, openRecord } from '../core';
import './rows.css';

declare module '../core/app' {
  interface AppOperations {
    _renderRecList(): void;
  }
}

function paint(): void {
  const host = $('.phone-rec-list')!;
  if (App.records.length === 0) {
    render(html`<div class="state">${icon('microphone')}<strong>还没有录音</strong><span>点上方按钮，录完自动整理</span></div>`, host);
    return;
  }
  render(
    html`${repeat(
      App.records,
      ({ id }) => id,
      (record) => html`<button type="button" class="record-row" @click=${() => openRecord(record.id)}>
        <strong>${record.title || '未命名'}</strong>
        <span>${fmtWhen(record.created_at)} · ${fmtDur(record.duration_sec)}</span>
      </button>`,
    )}`,
    host,
  );
}

export function installLibrary(): void {
  define({ _renderRecList: paint });
  on('records-changed', () => App._renderRecList());
}
