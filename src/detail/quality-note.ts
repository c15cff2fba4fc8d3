import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type Recording } from '../core';
import { isIncomplete } from './content/minutes';

const TEXTS = {
  summary: ['基于不完整的转写生成', ' · 建议回听核对'],
  transcript: ['转写可能不完整', ' · 原音完整保留'],
} as const;

/** A warning that the transcript is incomplete. */
export function qualityNote(record: Recording, side: keyof typeof TEXTS): TemplateResult | typeof nothing {
  if (!isIncomplete(record)) return nothing;
  const [bold, rest] = TEXTS[side];
  return html`<p class="z-note" data-zdt-qnote=${side}>${icon('warning')}<span><b>${bold}</b>${rest}</span></p>`;
}
