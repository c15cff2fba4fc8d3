import { html, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, announce, viewElement } from '../core';

type NoticeTone = 'warn' | 'danger';

const shown = new Map<string, { text: string | TemplateResult; tone: NoticeTone }>();

/** Warning lines above the captions of the recording view, cleared when the recording ends. */
export const notices = {
  /**
   * Adds a line on top, or changes the one with the same key, which is also its class. Text is announced to screen readers; a
   * template's caller does that.
   */
  show(key: string, text: string | TemplateResult, tone: NoticeTone = 'warn'): void {
    if (typeof text === 'string' && shown.get(key)?.text !== text) announce(text);
    shown.set(key, { text, tone });
    draw();
  },
  /** True when the line was shown. */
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
