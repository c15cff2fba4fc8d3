/*
 * Turns the services' answers and the loaded recordings into named sections of rows ready to be
 * drawn. Each row carries a target, which openTarget later acts on, and a title and sub made of
 * strings and templates with the query marked. The row builders share has for matching, highlight
 * for marking and beginning for shortening; sections puts them together and decides what is listed
 * twice, how many rows are kept and in which order.
 */
import { html, type TemplateResult } from 'lit-html';
import { fmtDur } from '../format';
import type { Recording } from '../records';
import type { Answers, RecordSearchHit, TranslateSessionHit } from './sources';

/** What a tap on a result opens. */
export type Target =
  | { type: 'record' | 'todo'; id: string | undefined; second?: number }
  | { type: 'translate'; id: string }
  | { type: 'artifact'; path: string; kind?: string }
  | { type: 'person'; name: string };

export interface Row {
  target: Target;
  title: unknown;
  sub: unknown;
}

export interface Section {
  name: string;
  rows: Row[];
}

/**
 * Ignores case and treats null as empty text. An empty query fits everything, so callers must not
 * pass one.
 */
const has = (text: unknown, query: string) => String(text ?? '').toLowerCase().includes(query.toLowerCase());

/** The text with every occurrence of the query marked. */
export function highlight(text: unknown, query: string): TemplateResult {
  // The outer group makes split keep the matches, so they stand at the odd indexes: '预算会' split by
  // '预算' gives '', '预算', '会', and only index 1 is marked. Special characters are escaped, or '.*'
  // would mark the whole text.
  const pattern = new RegExp(`(${query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')})`, 'gi');
  const pieces = String(text ?? '').split(pattern);
  // Set apart, so that text in another direction doesn't turn around what follows it.
  return html`<bdi>${pieces.map((piece, index) => (index % 2 ? html`<span class="kx-gsearch-hl">${piece}</span>` : piece))}</bdi>`;
}

/** The first 80 characters; none is cut in half. */
function beginning(text: unknown): string {
  // The u flag counts whole code points and s lets the dot pass line breaks. As {0,80} also fits
  // empty text, exec never returns null here.
  return /^.{0,80}/su.exec(String(text ?? ''))![0];
}

/** Loaded recordings that hold the query anywhere. */
export function matchingRecords(records: Recording[], query: string): Recording[] {
  // People are searched as JSON, so names are found whether the entries are texts or objects.
  // Decisions are left to decisionRows.
  return records
    .filter(({ title, transcript, summary, tags, metadata }) =>
      [title, transcript, summary, tags?.join(' '), JSON.stringify(metadata?.people ?? [])].some((text) => has(text, query)),
    )
    .slice(0, 8);
}

export function localRow({ id, title, summary, transcript }: Recording, query: string, remark = ''): Row {
  return {
    target: { type: 'record', id },
    title: highlight(title || '未命名', query),
    sub: [highlight(beginning(summary || transcript), query), remark],
  };
}

function hitRow(hit: RecordSearchHit, query: string): Row {
  // With ?? a start of 0 counts as known and is not passed over for the next form.
  const time = hit.start_sec ?? hit.timestamp_sec ?? hit.segment?.start_sec;
  // A text such as '12' becomes 12; one that is no number gives undefined, so the row shows no
  // time and its target carries no moment.
  const second = time === undefined || !Number.isFinite(Number(time)) ? undefined : Number(time);
  return {
    target: { type: 'record', id: hit.id, second },
    title: highlight(hit.title || '未命名', query),
    sub: [
      second === undefined ? '' : `${fmtDur(second)} · `,
      highlight(beginning(hit.summary || hit.transcript_preview || hit.segment?.text), query),
      typeof hit.score !== 'number' ? '' : ` · score ${hit.score}`,
    ],
  };
}

function decisionRows(records: Recording[], query: string): Row[] {
  return records.flatMap(({ id, title, decisions, metadata }) => {
    // The list in metadata wins even when it is empty, since ?? passes over only null and
    // undefined.
    const own = metadata?.decisions ?? decisions;
    return (Array.isArray(own) ? own : [])
      .filter((decision) => has(decision, query))
      .map((decision): Row => ({
        target: { type: 'record', id },
        title: ['决策：', highlight(decision, query)],
        sub: [highlight(title || '未命名', query), ' · 纪要·决策'],
      }));
  });
}

const KIND_LABELS: { [kind: string]: string } = { conversation: '对话', listen: '同传', text: '文本' };

function translationRow({ id, kind = '', title, lang_pair, segments }: TranslateSessionHit, query: string): Row {
  const all = Array.isArray(segments) ? segments : [];
  // When just the title fits, no segment holds the query and the first one serves as the snippet.
  const found = all.find((segment) => has(JSON.stringify(segment), query)) ?? all[0];
  const snippet = [found?.src, found?.dst].map((text) => String(text ?? '').trim()).filter(Boolean).join(' · ');
  return {
    target: { type: 'translate', id },
    title: [KIND_LABELS[kind] ? `[${KIND_LABELS[kind]}] ` : '', highlight(title || '未命名会话', query)],
    sub: [lang_pair ? `${lang_pair} · ` : '', highlight(beginning(snippet), query)],
  };
}

/** Everything that was found, by kind; a kind without a result is left out. */
export function sections(query: string, records: Recording[], answers: Answers): Section[] {
  const hits = answers.records ?? [];
  // Ids are compared as text, so 7 and '7' are the same recording.
  const known = new Set(hits.map(({ id }) => String(id)));
  // Known ones are removed after matchingRecords has cut its list to 8, so fewer may remain.
  const local = matchingRecords(records, query).filter(({ id }) => !known.has(String(id)));
  const all: Section[] = [
    {
      name: '录音',
      rows: [...hits.map((hit) => hitRow(hit, query)), ...local.map((record) => localRow(record, query, ' · 本机')), ...decisionRows(records, query)],
    },
    { name: '翻译', rows: (answers.translations ?? []).slice(0, 5).map((session) => translationRow(session, query)) },
    {
      name: '待办',
      rows: (answers.todos ?? [])
        .filter(({ title = '', owner = '', record_title = '' }) => has(title + owner + record_title, query))
        .slice(0, 5)
        .map(({ title, risk_level, record_id, record_title, due }) => ({
          target: { type: 'todo', id: record_id },
          title: highlight(title, query),
          sub: [risk_level, record_title ? [' · ', highlight(record_title, query)] : '', due ? ` · 截止 ${due}` : ''],
        })),
    },
    {
      name: '产出',
      rows: (answers.artifacts ?? [])
        .filter(({ filename }) => has(filename, query))
        .slice(0, 6)
        .map(({ filename, path, kind }) => ({ target: { type: 'artifact', path, kind }, title: highlight(filename || path, query), sub: ['产出 · ', kind] })),
    },
    {
      name: '人物',
      rows: (answers.people ?? [])
        .filter(({ name }) => name && has(name, query))
        .slice(0, 5)
        .map(({ name = '', meetings = 0, mentions = 0 }) => ({
          target: { type: 'person', name },
          title: highlight(name, query),
          sub: `${meetings} 次会议 · ${mentions} 次提及`,
        })),
    },
  ];
  // An empty result tells the caller to say that nothing was found or that the search failed.
  return all.filter(({ rows }) => rows.length > 0);
}
