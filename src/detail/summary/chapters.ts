import { html, nothing, type TemplateResult } from 'lit-html';
import { fmtPosition, type Record } from '../../core';
import { API, fetchJson, readEnvelope } from '../../net';
import { player } from '../player';
import { hasAudio } from '../says/minutes';
import { repaint } from '../shown';
import { blockHead } from './block-head';

interface Chapter {
  start_sec?: number;
  title?: string;
  speaker?: string;
}

/** The service's chapters by record; an empty list while they are being asked for, or when there are none. */
const known = new Map<string, Chapter[]>();

async function load(id: string): Promise<void> {
  known.set(id, []);
  const reply = await fetchJson(API.recordChapters(id)).then((response) => readEnvelope<{ chapters?: Chapter[] }>(response), () => undefined);
  const chapters = reply?.ok ? reply.data?.chapters : undefined;
  if (!Array.isArray(chapters) || chapters.length === 0) return;
  known.set(id, chapters);
  repaint();
}

export function chaptersCard(record: Record): TemplateResult | typeof nothing {
  if (!known.has(record.id)) void load(record.id);
  const chapters = known.get(record.id)!;
  const rows = chapters.length ? chapters.map((chapter, index) => row(record, chapter, index)) : guesses(record);
  if (rows.length === 0) return nothing;
  return html`<section class="card kx-zdt-c">${blockHead('clock', '章节')}<ol data-zdt-chrows>${rows}</ol></section>`;
}

function row(record: Record, { start_sec, title, speaker }: Chapter, index: number): TemplateResult {
  const second = Number.isFinite(start_sec) ? Math.max(0, Math.floor(start_sec!)) : undefined;
  const content = html`<span class="z-ct">${fmtPosition(start_sec ?? 0)}</span>
    <span class="rbody"><span class="t">${title || `第 ${index + 1} 段`}</span>${speaker ? html`<small> · ${speaker}</small>` : nothing}</span>`;
  return html`<li>
    ${second !== undefined && hasAudio(record)
      ? html`<button type="button" class="r" data-seek=${second} @click=${() => player.seek(record, second)}>${content}</button>`
      : html`<div class="r">${content}</div>`}
  </li>`;
}

/** Until there are chapters: how the recording begins, goes on and ends. */
function guesses({ segments = [] }: Record): TemplateResult[] {
  const places = new Set([0, Math.floor(segments.length / 2), segments.length - 1]);
  return [...places]
    .filter((place) => segments[place])
    .map((place) => {
      const { time, text } = segments[place]!;
      return html`<li><div class="r"><span class="z-ct">${time}</span><span class="rbody"><span class="t">${text.slice(0, 16)}</span></span></div></li>`;
    });
}
