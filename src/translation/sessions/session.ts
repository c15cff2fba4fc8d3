import { beginningOf, fmtDate, fmtWhen } from '../../core';
import { inForm, listOf } from '../../net';

/** A saved translation. Spoken translations can be archived as recordings. */
export interface TranslateSession {
  id: string;
  kind: 'conversation' | 'listen' | 'text';
  /** Source and target, such as "zh:en". The source may be "auto". */
  lang_pair?: string;
  title?: string;
  created_at: number | string;
  duration_sec?: number;
  turns?: number;
  segments?: TranslateSegment[];
  archived?: boolean;
  record_id?: string;
}

export interface TranslateSegment {
  src?: string;
  dst?: string;
  /** Seconds from the beginning. */
  t0?: number;
  t1?: number;
  /** The speaker of a conversation. */
  dir?: 'me' | 'them';
}

export type SessionDraft = Omit<TranslateSession, 'id' | 'created_at' | 'archived' | 'record_id'>;

function titleOf(kind: SessionDraft['kind'], [first]: TranslateSegment[]): string {
  if (kind === 'listen') return `同传 · ${beginningOf(first?.dst ?? '', 20)}`;
  return `对话 · ${beginningOf(first?.dst || first?.src || '', 18)}`;
}

/** A spoken translation with its title and number of turns. */
export function spokenDraft({ segments = [], ...talk }: Omit<SessionDraft, 'title' | 'turns'>): SessionDraft {
  return { ...talk, title: titleOf(talk.kind, segments), turns: segments.length, segments };
}

/** The draft without empty segments. */
export const withoutGaps = (draft: SessionDraft): SessionDraft =>
  spokenDraft({ ...draft, segments: draft.segments?.filter(({ src, dst }) => src || dst) });

export const sessionOf = (sent: TranslateSession): TranslateSession => ({
  ...inForm(sent, { texts: ['id', 'title', 'lang_pair', 'record_id'], numbers: ['duration_sec', 'turns'] }),
  segments: listOf(sent.segments, { texts: ['src', 'dst'], numbers: ['t0', 't1'] }),
});

export const sessionsOf = (reply: { items?: TranslateSession[] }): TranslateSession[] => listOf(reply.items).map(sessionOf);

/** 今天 09:05, 昨天 20:00, 3月7日: when something was translated. */
export function whenTranslated(time: string | number): string {
  const day = fmtDate(time);
  return day.includes('月') ? day : fmtWhen(time);
}

/** The source texts or the translations alone, one in each line. */
export const linesOf = ({ segments = [] }: Pick<SessionDraft, 'segments'>, side: 'src' | 'dst'): string =>
  segments.map((segment) => segment[side]).filter(Boolean).join('\n');

/** The language that one side of a conversation speaks, and the one that the other side reads. */
export function languagesOfSide(talk: Pick<TranslateSession, 'lang_pair'>, side?: 'me' | 'them'): { from: string; to: string } {
  const [mine, theirs] = languagesOf(talk);
  return side === 'them' ? { from: theirs, to: mine } : { from: mine, to: theirs };
}

export function languagesOf({ lang_pair }: Pick<TranslateSession, 'lang_pair'>): [string, string] {
  const [source = 'zh', target = 'en'] = (lang_pair || 'zh:en').split(':');
  return [source, target];
}
