import { html, type TemplateResult } from 'lit-html';
import { publish } from '../app';
import './ai-mark.css';

// Marks for AI-generated content, on screen and in copied text. Templates that show such content include them.

const LABEL = 'AI 生成';
const TEXT = '内容由 AI 生成，请仔细甄别';
const COPIED = '本内容由 AI 生成';

/** A small mark beside a drawing or a heading. */
export const aiChip = (): TemplateResult => html`<span class="od-aigc-chip" data-od-aigc="1">${LABEL}</span>`;

/** A line of text: under a card ("ask"), at the end of a list ("foot"), or as a header's text ("headline"). */
export const aiNote = (kind: 'ask' | 'foot' | 'headline'): TemplateResult =>
  html`<span class="od-aigc-${kind}" data-od-aigc="1">${TEXT}</span>`;

/** Adds the mark to text that leaves the app, unless it has one. */
export function tagText(text: unknown): string {
  const own = String(text ?? '');
  return own.includes(COPIED) ? own : `${own}\n\n—— ${COPIED}，仅供参考`;
}

declare global {
  interface Window {
    odAigc: { tagText: typeof tagText; LABEL: string };
  }
}

export function installAiMark(): void {
  publish({ odAigc: { tagText, LABEL } });
}
