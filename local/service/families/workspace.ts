import type { LocalService } from '..';
import { notFound, type Call, type Family } from '../http';
import { shelf, type Account } from '../store';

interface TodoState {
  status?: string;
  due?: string;
  owner?: string;
  reminder?: string;
}

/** Todos come from the recordings; what the user did to them is kept beside. */
export function workspace({ store }: LocalService): Family {
  const states = (account: Account) => shelf<{ [id: string]: TodoState }>(account, 'todos', () => ({}));
  const todos = (account: Account) =>
    account.records.flatMap(({ final }) =>
      (final.todos ?? []).map((todo, index) => {
        const id = `${final.id}:${index}`;
        const own = typeof todo === 'string' ? { title: todo } : todo;
        return { bucket: 'undated', status: 'open', owner: '', ...own, id, record_id: final.id, record_title: final.title, ...states(account)[id] };
      }),
    );
  const set = (field: keyof TodoState) => ({ account, params, body }: Call) => {
    const state = (states(account)[params.id!] ??= {});
    state[field] = String(body[field]);
    store.changed();
    return {};
  };
  return {
    'GET workspace/todos': ({ account }) => {
      const all = todos(account);
      return { todos: all, counts: { all: all.length, open: all.filter(({ status }) => status === 'open').length } };
    },
    'POST workspace/todos/:id/status': set('status'),
    'POST workspace/todos/:id/due': set('due'),
    'POST workspace/todos/:id/owner': set('owner'),
    'POST workspace/todos/:id/reminder': set('reminder'),
    'GET workspace/projects': () => ({ projects: [], conflicts: [] }),
    'GET workspace/calendar': () => ({ events: [] }),
    'GET workspace/artifacts': () => ({ artifacts: [] }),
    'GET workspace/runs': () => ({ runs: [], pending_total: 0 }),
    'GET workspace/timeline': () => ({ days: [] }),
    'GET workspace/health': ({ account }) => ({
      records: { total: account.records.length, indexed: account.records.length, indexed_pct: 100, total_seconds: 0, with_audio: 0, with_links: 0 },
      meaning: { decisions: 0, todos: todos(account).length, l2_todos: 0, avg_decisions_per_record: 0 },
      agent: { total_runs: 0, done: 0, pending: 0, error: 0, artifacts: 0 },
    }),
    'GET agent/artifacts/*': notFound,
    'PUT agent/artifacts/*': ({ body }) => ({ size: String(body.content).length }),
  };
}
