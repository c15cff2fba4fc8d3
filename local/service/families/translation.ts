/*
 * Answers translation requests with placeholder text and real speech data, and keeps a list of
 * translation sessions for each account. The text, photo and speech routes store nothing. The
 * session routes all work on one shelf, newest session first, and inform the store when they
 * change it.
 */
import type { LocalService } from '..';
import { notFound, type Family } from '../http';
import { newId, shelf, type Account } from '../store';
import { voiceOf } from '../voice';

interface TranslateSession {
  id: string;
  kind?: string;
  title?: string;
  created_at: number;
  archived: boolean;
  /**
   * Null when the session is created; a PATCH can fill it in.
   */
  record_id: string | null;
}

/** Translations, imitated by the text itself with a mark of the target language. */
export function translation({ store }: LocalService): Family {
  const sessions = (account: Account) => shelf<TranslateSession[]>(account, 'translate-sessions', () => []);
  return {
    'POST translate/text': ({ body }) => ({ translated: `[${String(body.target_lang)}] ${String(body.text)}` }),
    'POST translate/photo': () => ({ items: [{ src: '本地服务的示例文字' }] }),
    'POST translate/tts': async ({ body }) => {
      const speech = await voiceOf(String(body.text), String(body.language));
      return new Response(new Uint8Array(speech), { headers: { 'Content-Type': 'audio/wav' } });
    },
    'GET translate-sessions': ({ account, query }) => {
      const [kind, text] = [query.get('kind'), query.get('q') ?? ''];
      // Searches the session's whole JSON text, with case respected. An empty text matches every
      // session.
      const matches = (session: TranslateSession) => (!kind || session.kind === kind) && JSON.stringify(session).includes(text);
      const items = sessions(account).filter(matches);
      return { items: items.slice(0, Number(query.get('limit') ?? 50)) };
    },
    'POST translate-sessions': ({ account, body }) => {
      // The body comes first, so a client can't choose the id, the time or the initial state.
      const session = { ...body, id: newId(), created_at: Date.now(), archived: false, record_id: null };
      sessions(account).unshift(session);
      store.changed();
      return session;
    },
    'PATCH translate-sessions/:id': ({ account, params, body }) => {
      const session = sessions(account).find(({ id }) => id === params.id);
      if (!session) return notFound();
      store.changed();
      return Object.assign(session, body);
    },
    'DELETE translate-sessions/:id': ({ account, params }) => {
      // Puts a new array on the shelf, so the key must be the same one that sessions reads.
      account.shelves['translate-sessions'] = sessions(account).filter(({ id }) => id !== params.id);
      store.changed();
      return {};
    },
  };
}
