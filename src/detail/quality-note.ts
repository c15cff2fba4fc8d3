import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, type Recording } from '../core';

const TEXTS = {
  summary: ['基于不完整的转写生成', ' · 建议回听核对'],
  transcript: ['转写可能不完整', ' · 原音完整保留'],
} as const;

/** A warning that the transcript has gaps, if the service reports some. */
export function qualityNote({ metadata }: Recording, side: keyof typeof TEXTS): TemplateResult | typeof nothing {
  if (!['low', 'collapse'].includes(metadata?.asr_quality?.level ?? '')) return nothing;
  const [bold, rest] = TEXTS[side];
  return html`<p class="z-note" data-zdt-qnote=${side}>${icon('warning')}<span><b>${bold}</b>${rest}</span></p>`;
}
