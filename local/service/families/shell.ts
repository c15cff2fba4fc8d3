/*
 * Serves smaller routes that share little beyond the account: a search across recordings, the
 * state of notifications, submitted reports and the word lists. Reports and vocabulary are kept on
 * shelves of the account, and the routes that write call store.changed once the data are altered.
 */
import type { LocalService } from '..';
import type { Family } from '../http';
import { messagesOf } from '../notifications';
import { shelf, type Account } from '../store';

/** Search, messages, reports and the vocabulary. */
export function shell({ store }: LocalService): Family {
  // The defaults apply until something is stored for the account.
  const vocabulary = (account: Account) =>
    shelf(account, 'vocab', () => ({ packs: [] as string[], terms: [] as string[], base_count: 1200 }));
  return {
    'POST search': ({ account, body }) => ({
      hits: account.records
        .filter(({ final }) => JSON.stringify([final.title, final.summary, final.transcript]).includes(String(body.query)))
        .slice(0, Number(body.top_k ?? 5))
        .map(({ final: { id, title, created_at, summary, transcript, segments } }) => {
          // Stays undefined when the query matched only the title or summary. The search
          // distinguishes upper and lower case.
          const segment = segments?.find(({ text }) => text.includes(String(body.query)));
          return { id, title, created_at, summary, transcript_preview: transcript?.slice(0, 120), score: 0.8, segment };
        }),
    }),
    'GET notifications': ({ account, query }) => ({ items: messagesOf(account).slice(0, Number(query.get('limit') ?? 30)) }),
    'GET notifications/unread-count': ({ account }) => ({ unread: messagesOf(account).filter(({ read_at }) => !read_at).length }),
    'PATCH notifications/read': ({ account, body }) => {
      // Without ids every message is marked, while an empty list marks none. Messages read before
      // keep their first read_at.
      const ids = (body.ids as unknown[] | undefined)?.map(String);
      for (const message of messagesOf(account)) if (!ids || ids.includes(String(message.id))) message.read_at ??= new Date().toISOString();
      store.changed();
      return {};
    },
    'POST reports': ({ account, body }) => {
      shelf<object[]>(account, 'reports', () => []).push(body);
      store.changed();
      return {};
    },
    'GET vocab': ({ account }) => vocabulary(account),
    'GET vocab/packs': () => (
      { packs: [{ id: 'it', name: '互联网', emoji: '💻', total: 320, sample: ['灰度', '埋点'] }], base: { count: 1200 } }
    ),
    'PUT vocab': ({ account, body }) => {
      // Merges into the stored vocabulary, so a list absent from the body is kept.
      Object.assign(vocabulary(account), body);
      store.changed();
      return vocabulary(account);
    },
  };
}
