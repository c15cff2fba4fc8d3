import { html, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, announce, viewElement } from '../core';

export type NoticeTone = 'info' | 'warn' | 'danger';

const shown = new Map<string, { text: string | TemplateResult; tone: NoticeTone }>();

/** Warning lines above the live words of the recording view. They end with the recording. */
export const notices = {
  /** Shows a line, or changes the one of the same key. The newest line stands on top. A template's words are told by whoever made it. */
  show(key: string, text: string | TemplateResult, tone: NoticeTone = 'warn'): void {
    if (typeof text === 'string' && shown.get(key)?.text !== text) announce(text);
    shown.set(key, { text, tone });
    draw();
  },
  /** True when the line was there. */
  hide(key: string): boolean {
    const was = shown.delete(key);
    if (was) draw();
    return was;
  },
  has: (key: string): boolean => shown.has(key),
  clear(): void {
    shown.clear();
    draw();
  },
};

function draw(): void {
  const host = $('.kx-rec-notices', viewElement('transcript'));
  if (!host) return;
  render(
    repeat([...shown].reverse(), ([key]) => key, ([key, { text, tone }]) => html`<div class="notice ${tone} ${key}">${text}</div>`),
    host,
  );
}
