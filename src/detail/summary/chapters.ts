/*
 * Builds the card with a recording's chapters, whose rows move playback to their start.
 * `divisionOf` reads the chapters and keeps them with the transcript they belong to; `chaptersOf`
 * gives them out only while the record still has that transcript. Otherwise, or if there are none,
 * `guesses` fills the card with excerpts from the segments.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { clipped, fmtPosition, type Recording } from '../../core';
import { noteOpening } from '../../core/ui/double-tap';
import { API, listOf, read } from '../../net';
import { langOf, withTranslatedTitles } from '../language/apply-translation';
import { player } from '../player';
import { hasAudio } from '../content/minutes';
import { speakerName } from '../content/speakers';
import { secondOf, timeOf } from '../content/turns';
import { furtherData } from '../further-data';
import { blockHead } from './block-head';

interface Chapter {
  start_sec?: number;
  title?: string;
  speaker?: string;
  preview?: string;
}

/** Chapters and the transcript that they divide: a changed transcript has other chapters. */
interface Division {
  transcript?: string;
  chapters: Chapter[];
}

const divisionOf = furtherData<Division>(async ({ id, transcript }, before) => {
  // Known chapters are reused while the transcript is the same. An empty list doesn't count as
  // known, so it is read again at the next renewal.
  if (before?.chapters.length && before.transcript === transcript) return before;
  const { chapters } = await read<{ chapters?: Chapter[] }>(API.recordChapters(id), { retries: 2 });
  // The transcript is the one from before the read. If it changes meanwhile, the pair no longer
  // matches the record and `chaptersOf` ignores it.
  return { transcript, chapters: listOf(chapters, { texts: ['title', 'speaker', 'preview'], numbers: ['start_sec'] }) };
});

function chaptersOf(record: Recording): Chapter[] {
  const known = divisionOf(record);
  // Before the first read, a record without a transcript matches too, as undefined equals
  // undefined; hence the fallback to an empty list.
  return known?.transcript === record.transcript ? (known?.chapters ?? []) : [];
}

export function chaptersCard(record: Recording, hasPreviews = false): TemplateResult | typeof nothing {
  const chapters = chaptersOf(record);
  const read = withTranslatedTitles(record, chapters);
  // An array other than the one passed in counts as translated, so `withTranslatedTitles` must
  // return the same array when it changes nothing.
  const lang = langOf(record, 'transcript', read !== chapters);
  const rows = chapters.length
    ? read.map((chapter, index) => row(record, hasPreviews ? chapter : { ...chapter, preview: '' }, index, lang))
    : guesses(record);
  if (rows.length === 0) return nothing;
  return html`<section class="card kx-zdt-c">${blockHead('clock', '章节')}<ol data-zdt-chrows>${rows}</ol></section>`;
}

function row(
  record: Recording,
  chapter: Chapter,
  index: number,
  lang: ReturnType<typeof langOf>,
): TemplateResult {
  const { title, speaker, preview } = chapter;
  // Undefined means that the start is unknown: the row then shows position 0 but gets no button,
  // so `seek` always has a second. A start of 0 does get one if there is audio.
  const second = secondOf(chapter);
  const content = html`<span class="z-ct">${fmtPosition(second ?? 0)}</span>
    <span class="rbody">
      <span class="t" lang=${title ? lang : nothing}>${title || `第 ${index + 1} 段`}</span>
      ${speaker ? html`<small>${speakerName(record, speaker)}</small>` : nothing} ${preview ? html`<small>${preview}</small>` : nothing}
    </span>`;
  const seek = () => {
    // The play bar opens, perhaps under the finger.
    if (!player.isInUse(record)) noteOpening();
    player.seek(record, second!);
  };
  return html`<li>
    ${second !== undefined && hasAudio(record)
      ? html`<button type="button" class="r" data-seek=${second} @click=${seek}>${content}</button>`
      : html`<div class="r">${content}</div>`}
  </li>`;
}

const LONGEST_GUESS = 16;

/** Shown until there are chapters: the beginning, the middle and the end of the recording. */
function guesses({ segments = [] }: Recording): TemplateResult[] {
  // The set drops repeated segments of short recordings: five segments give indexes 0, 2 and 4,
  // two give 0 and 1, one gives a single row. Without segments only undefined remains, which is
  // filtered out, and the card is omitted.
  const chosen = new Set([segments[0], segments[Math.floor(segments.length / 2)], segments.at(-1)]);
  return [...chosen].filter((segment) => segment !== undefined).map((segment) => html`<li>
    <div class="r">
      <span class="z-ct">${timeOf(segment)}</span>
      <span class="rbody"><span class="t">${clipped(segment.text, LONGEST_GUESS)}</span></span>
    </div>
  </li>`);
}
