/*
 * Offers saved translation sessions as results of the global search. `find` asks for sessions that
 * match the query, and gives each a marked title, a snippet and a function that opens it.
 */
import { opener } from '../core';
import { beginning, contains, markedText } from '../core/text/marked-text';
import { API, read } from '../net';
import type { ResultKind } from '../search';
import { sessionsOf, type TranslateSegment, type TranslateSession } from './sessions/session';

const KIND_LABELS: { [kind: string]: string } = { conversation: '对话', listen: '同传', text: '文本' };

const openFound: (session: TranslateSession) => void = opener(() => import('./records').then(({ openFound }) => openFound));

/** Saved translations in global search. */
export const foundTranslations: ResultKind = {
  type: 'translate',
  heading: '翻译',
  async find(query) {
    // The limit of five is applied again to the answer, so a longer list is cut.
    return sessionsOf(await read(API.translateSessionsWith(query, 5))).slice(0, 5).map((session) => {
      const { kind, title, lang_pair, segments } = session;
      return {
        open: () => openFound(session),
        title: [KIND_LABELS[kind] ? `[${KIND_LABELS[kind]}] ` : '', markedText(title || '未命名会话', query)],
        sub: [lang_pair ? `${lang_pair} · ` : '', markedText(beginning(snippetOf(segments, query)), query)],
      };
    });
  },
};

/** Source and translation of the first matching segment. */
function snippetOf(segments: TranslateSegment[] = [], query: string): string {
  // Searches the whole segment as JSON, not just its texts. If none matches, as when the query is
  // found in the title, the first segment is shown.
  const found = segments.find((segment) => contains(JSON.stringify(segment), query)) ?? segments[0];
  // Blank parts are dropped before joining: ` hello ` with an empty translation gives `hello`,
  // without a separator.
  return [found?.src, found?.dst].map((text) => text?.trim()).filter(Boolean).join(' · ');
}
