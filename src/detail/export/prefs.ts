/*
 * Loads and checks the export settings, and derives the sections to offer, the file name and the
 * size text. The tables below give both the types and the checks of stored values, so a new format
 * or section starts with its table. `loadPrefs` builds a new object on each call, `sectionsFor`
 * may add to it, and changes last only once it is passed to `savePrefs`.
 */
import type { Recording } from '../../core';
import { isArchivedTranslation } from '../../core';
import { loadJson, saveJson } from '../../net';

// Format and sections of an export. The last choice applies to the next recording too.

export const FORMATS = {
  pdf: { name: 'PDF', type: 'application/pdf', kind: 'PDF' },
  md: { name: 'Markdown', type: 'text/markdown', kind: 'Markdown' },
  srt: { name: 'SRT 字幕', type: 'application/x-subrip', kind: 'SRT 字幕' },
} as const;

export type Format = keyof typeof FORMATS;

export const SUBTITLES = { src: '原文', dst: '译文', both: '双语' } as const;

export type Subtitles = keyof typeof SUBTITLES;

/**
 * The order of the keys is the order of the rows and of `wanted`, whatever order the choices were
 * made in.
 */
const SECTIONS = {
  summary: { name: '概览 + 关键决策', text: '纪要核心块', short: '概览+决策' },
  todos: { name: '待办清单', text: '负责人 · 截止日', short: '待办' },
  chapters: { name: '章节速览', text: '分段标题 + 时间点', short: '章节' },
  transcript: { name: '全文转写', text: '逐句 · 带说话人', short: '全文转写' },
} as const;

const TALK_SECTIONS = {
  talk: { name: 'AI 摘要', text: '核心结论 · 双方共识 · 待办跟进', short: 'AI 摘要' },
  duo: { name: '对话原文', text: '双语全文（原文 + 译文逐轮成对）', short: '对话原文' },
} as const;

export type Section = keyof typeof SECTIONS | keyof typeof TALK_SECTIONS;

type Choice = { [section in Section]?: boolean };

export interface ExportPrefs {
  format: Format;
  subLang: Subtitles;
  sections: Choice;
  talkSections?: Choice;
}

const KEY = 'kx_export_prefs';

/**
 * Own keys only: with `in`, a stored name like `toString` would pass as a format.
 */
const isKeyOf = <Table extends object>(table: Table, key: unknown): key is keyof Table =>
  typeof key === 'string' && Object.hasOwn(table, key);

export function loadPrefs(): ExportPrefs {
  const stored = loadJson<Partial<ExportPrefs>>(KEY);
  // `typeof null` is `'object'` too, hence the last test. A failure here also drops a valid
  // `subLang` and `talkSections`.
  if (!stored || !isKeyOf(FORMATS, stored.format) || typeof stored.sections !== 'object' || !stored.sections) {
    return { format: 'pdf', subLang: 'both', sections: { summary: true, todos: true, chapters: true, transcript: false } };
  }
  const { format, subLang, sections, talkSections } = stored;
  // The sections are rebuilt from the table: unknown stored names vanish and missing ones become
  // false, so `{"transcript":1}` gives one true and three false. In a stored `talkSections`,
  // `talk` is on unless it is exactly false, while `duo` needs a truthy value. Without one the key
  // stays absent, and `sectionsFor` fills it in.
  return {
    format,
    subLang: isKeyOf(SUBTITLES, subLang) ? subLang : 'both',
    sections: Object.fromEntries(Object.keys(SECTIONS).map((name) => [name, Boolean(sections[name as Section])])),
    ...(talkSections && typeof talkSections === 'object' && {
      talkSections: { talk: talkSections.talk !== false, duo: Boolean(talkSections.duo) },
    }),
  };
}

export const savePrefs = (prefs: ExportPrefs) => saveJson(KEY, prefs);

/** The sections that this kind of recording has, and the chosen ones. */
export function sectionsFor(record: Recording, prefs: ExportPrefs) {
  const isTalk = isArchivedTranslation(record);
  if (isTalk) prefs.talkSections ??= { talk: true, duo: false };
  const table: { [name: string]: { name: string; text: string; short: string } } = isTalk ? TALK_SECTIONS : SECTIONS;
  // This is the object inside `prefs`, not a copy: a change to `chosen` is a change to the
  // settings, and is saved with them.
  const chosen = isTalk ? prefs.talkSections! : prefs.sections;
  const rows = Object.entries(table).map(([id, texts]) => ({ id: id as Section, ...texts }));
  return { rows, chosen, wanted: rows.filter(({ id }) => chosen[id]) };
}

/** A file name from the title: other characters than letters, digits, Chinese characters, "_" and "-" become "_". */
export function fileName(title: string | undefined, format: Format): string {
  // `||` covers an empty title as well as a missing one. The pattern works on UTF-16 units, so an
  // emoji outside the basic plane becomes two underscores.
  return `${(title || 'record').replace(/[^A-Za-z0-9_\-\u4e00-\u9fa5]/g, '_').slice(0, 40)}.${format}`;
}

/** 1023 B, 1.5 KB, 1.0 MB */
export function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  // Megabytes are the largest unit: 2 GB is shown as 2048.0 MB.
  return bytes < 1_048_576 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1_048_576).toFixed(1)} MB`;
}
