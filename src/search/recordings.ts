import { App, emit, fmtDay, fmtDur, iconInText, openRecord, recordings, type Recording } from '../core';
import { dotted } from '../core/text/facts';
import { beginning, contains, markedText } from '../core/text/marked-text';
import { dated } from '../core/records/dated';
import { matches } from '../core/records/matches';
import { recordName } from '../core/records/name';
import { API, identified, send } from '../net';
import type { ResultKind, ResultRow } from './kinds';

interface RecordSearchHit {
  id: string;
  title?: string;
  created_at?: string;
  summary?: string;
  transcript_preview?: string;
  score?: number;
  /** The time of the match, in one of three formats. */
  start_sec?: number;
  timestamp_sec?: number;
  segment?: { start_sec?: number; text?: string };
}

const localRows = (query: string) => [...loadedRows(query, '本机'), ...decisionRows(query)];

/** Recordings found by the service, followed by literal matches in the loaded recordings. */
export const foundRecordings: ResultKind = {
  type: 'record',
  heading: '录音',
  known: localRows,
  async find(query) {
    const found = await send<{ hits?: RecordSearchHit[] }>('POST', API.search, { query, top_k: 5 });
    // The service may still find recordings that were deleted a moment ago.
    const hits = identified(found.hits, { numbers: ['score'] }).filter(({ id }) => !recordings.isHidden(id));
    return [...hits.map((hit) => hitRow(hit, query)), ...localRows(query).filter((row) => hits.every(({ id }) => id !== row.id))];
  },
};

const titleOf = (record: Recording, query: string) => markedText(recordName(record), query);
const dayOf = (record: Recording) => dated(record, fmtDay(record.created_at));

/** Characters shown before a match. More would push the match off the line. */
const LEAD = 12;

/** One line around the match in the first text that has one; else the beginning of the first text. */
function excerpt(texts: (string | undefined)[], query: string): unknown {
  const text = texts.find((one) => contains(one, query));
  const place = text ? text.toLowerCase().indexOf(query.toLowerCase()) : 0;
  const line = place > LEAD
    ? `…${beginning(text!.slice(place - LEAD).replace(/^[\udc00-\udfff]/, ''))}`
    : beginning(text ?? texts.find(Boolean));
  return line && markedText(line, query);
}

/** Loaded recordings that contain the query. */
export function loadedRows(query: string, remark = ''): ResultRow[] {
  return App.records
    .filter((record) => matches(record, query))
    .slice(0, 8)
    .map((record) => ({
      id: record.id,
      open: () => openRecord(record.id),
      title: titleOf(record, query),
      sub: dotted(dayOf(record), excerpt([record.summary, record.transcript], query), remark),
    }));
}

function decisionRows(query: string): ResultRow[] {
  return App.records.flatMap((record) => {
    return (record.metadata?.decisions ?? record.decisions ?? [])
      .filter((decision) => contains(decision, query))
      .map((decision) => ({
        id: `${record.id} ${decision}`,
        open: () => openRecord(record.id),
        title: ['决策：', markedText(decision, query)],
        sub: dotted(titleOf(record, query), dayOf(record), '纪要·决策'),
      }));
  });
}

function hitRow(hit: RecordSearchHit, query: string): ResultRow {
  const time = hit.start_sec ?? hit.timestamp_sec ?? hit.segment?.start_sec;
  const second = time === undefined ? undefined : Number(time) || 0;
  const record = recordings.get(hit.id);
  return {
    id: hit.id,
    async open() {
      if ((await openRecord(hit.id)) && second !== undefined) emit('moment-wanted', { id: hit.id, second });
    },
    title: titleOf(record ?? hit, query),
    sub: dotted(
      dayOf(record ?? hit),
      second !== undefined && [iconInText('play'), ` ${fmtDur(second)}`],
      excerpt([hit.segment?.text, hit.summary, hit.transcript_preview, record?.transcript], query),
      hit.score !== undefined && `score ${hit.score}`,
    ),
  };
}
