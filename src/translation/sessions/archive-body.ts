/*
 * Turns a session into the body of a recording: once as running text, shortened to a limit, and
 * once as timed segments that keep source and translation apart.
 */
import { beginningOf, timeOf, type Recording } from '../../core';
import { LATE_MS } from '../../core/records/dated';
import { languagesOf, whenTranslated, type TranslateSession } from './session';

const MAX_TEXT = 100_000;
const MAX_TITLE = 80;

/** A spoken translation as plain text. */
export function archiveText({ kind, segments = [] }: TranslateSession): string {
  // Only a conversation has labelled sides. There 你好 with `dir` 'me' and the translation hello
  // gives the lines 我方：你好 and 〔译〕hello; another or a missing `dir` counts as the other side.
  // Without a translation the second line is left out.
  const spoken = kind === 'conversation';
  return segments
    .map(({ dir, src = '', dst }) => `${spoken ? (dir === 'me' ? '我方：' : '对方：') : ''}${src}${dst ? `\n${spoken ? '〔译〕' : ''}${dst}` : ''}`)
    .join('\n');
}

/** The recording for a spoken translation. The service writes its minutes in both languages. */
export function archiveBody(session: TranslateSession): Omit<Recording, 'id'> {
  const { id, kind, title, created_at, duration_sec = 0, segments = [] } = session;
  const spoken = kind === 'conversation';
  // Chinese on either side makes the recording's language zh, otherwise the target decides: en to
  // zh and zh to en both give zh, en to ja gives ja.
  const [source, target] = languagesOf(session);
  return {
    text: beginningOf(archiveText(session), MAX_TEXT),
    title: beginningOf(title || `${spoken ? '对话' : '同传'} · ${whenTranslated(created_at)}`, MAX_TITLE),
    duration_sec,
    language: source === 'zh' || target === 'zh' ? 'zh' : target,
    source_app: 'odalen',
    segments: segments.map(({ src = '', dst = '', dir = '', t0 = 0, t1 = 0 }) => ({
      start_sec: t0,
      end_sec: t1,
      text: src,
      dir,
      trans: dst,
      speaker: spoken ? (dir === 'me' ? '我' : '对方') : '',
    })),
    metadata: {
      source: kind,
      lang_pair: `${source}:${target}`,
      template: spoken ? 'conversation' : '',
      translate_session_id: id,
      ...(Date.now() - timeOf(session) > LATE_MS && { recorded_at: created_at }),
    },
  } as Omit<Recording, 'id'>;
}
