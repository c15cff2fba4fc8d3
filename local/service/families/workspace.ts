import type { LocalService } from '..';
import type { Recording } from '../../../src/core/records/recording';
import type { TodoChange } from '../../../src/core/todos/todo';
import { summaryOf, workOf } from '../agent';
import { notFound, type Call, type Family } from '../http';
import type { Account } from '../store';
import { changeTodo, gatherTodos } from '../todos';

/** Todos, projects, events and documents from all recordings. */
export function workspace({ store }: LocalService): Family {
  const change = (field: keyof TodoChange) => ({ account, params, body }: Call) => {
    if (!changeTodo(account, params.id!, field, String(body[field]))) return notFound();
    store.changed();
    return {};
  };
  // The wildcard holds the rest of the address, slashes included, and must equal the document's
  // path exactly.
  const documentOf = ({ account, params }: Call) => workOf(account).documents.find(({ path }) => path === params['*']);
  return {
    'GET workspace/todos': ({ account }) => {
      const todos = gatherTodos(account);
      const open = todos.filter(({ status }) => status === 'open');
      const counts: { [bucket: string]: number } = { all: todos.length, open: open.length };
      for (const { bucket } of open) counts[bucket!] = (counts[bucket!] ?? 0) + 1;
      return { todos, counts };
    },
    'POST workspace/todos/:id/status': change('status'),
    'POST workspace/todos/:id/due': change('due'),
    'POST workspace/todos/:id/owner': change('owner'),
    'POST workspace/todos/:id/reminder': change('reminder'),
    'GET workspace/projects': ({ account }) => ({ projects: workOf(account).projects, conflicts: [] }),
    'GET workspace/calendar': ({ account }) => ({ events: workOf(account).events }),
    'GET workspace/artifacts': ({ account, query }) => {
      const category = query.get('category') ?? '';
      // The category is a prefix of the kind. An empty one fits every kind, just as "all" does.
      const documents = workOf(account).documents.filter(({ kind }) => category === 'all' || kind.startsWith(category));
      return {
        artifacts: documents.map(({ path, kind, content, mtime }) => (
          { path, filename: path.split('/').at(-1), kind, size: Buffer.byteLength(content), mtime }
        )),
      };
    },
    'GET workspace/runs': ({ account }) => {
      const runs = workOf(account).runs.map(summaryOf);
      // At most 50 runs are listed, but the pending total covers all of them.
      return { runs: runs.slice(0, 50), pending_total: runs.reduce((sum, { pending }) => sum + Number(pending), 0) };
    },
    'GET workspace/timeline': ({ account }) => ({ days: daysOf(account) }),
    'GET workspace/health': ({ account }) => healthOf(account),
    'GET agent/artifacts/*': (call) => documentOf(call) ?? notFound(),
    'PUT agent/artifacts/*': (call) => {
      const document = documentOf(call);
      if (!document) return notFound();
      Object.assign(document, { content: String(call.body.content), mtime: Date.now() });
      store.changed();
      return { size: document.content.length };
    },
  };
}

/**
 * Groups the records by day. Sorting them first is what orders the result, because a Map keeps the
 * order in which its keys were added: the newest day leads, and so does the newest record within
 * it.
 */
function daysOf({ records }: Account) {
  const days = new Map<string, object[]>();
  // A record without a creation time counts as 1970 and ends up last.
  const timeOf = ({ created_at = 0 }: Recording) => new Date(created_at).getTime();
  const newestFirst = records.map(({ final }) => final).sort((one, other) => timeOf(other) - timeOf(one));
  for (const { id, title, created_at = 0, decisions = [], todos = [], people = [], summary } of newestFirst) {
    // The Swedish locale writes dates as year-month-day, such as 2024-03-09, in the local time
    // zone of the service. A record made shortly after midnight thus belongs to the day on the
    // local clock, not the UTC one.
    const day = new Date(created_at).toLocaleDateString('sv');
    const counts = { decisions_count: decisions.length, todos_count: todos.length };
    days.set(day, [...(days.get(day) ?? []), { id, title, created_at, ...counts, people, summary }]);
  }
  return [...days].map(([day, entries]) => ({ day, count: entries.length, records: entries }));
}

/**
 * Computes the figures from the stored final forms, so recordings still in processing count with
 * their finished content.
 */
function healthOf(account: Account) {
  const records = account.records.map(({ final }) => final);
  const sum = (value: (record: (typeof records)[number]) => number) => records.reduce((total, record) => total + value(record), 0);
  const decisions = sum((record) => record.decisions?.length ?? 0);
  const todos = gatherTodos(account);
  const { runs, documents } = workOf(account);
  // Counts the runs in one of the given states. A run without a status matches none of those asked
  // for below, yet it is still part of total_runs.
  const inState = (...states: string[]) => runs.filter(({ status = '' }) => states.includes(status)).length;
  // The average is rounded to one decimal by way of tenths: 7 decisions in 3 records give 70 / 3,
  // rounded to 23, then 2.3. Without records it is 0, which avoids dividing by zero.
  return {
    records: {
      total: records.length,
      indexed: records.length,
      indexed_pct: 100,
      total_seconds: sum((record) => record.duration_sec ?? 0),
      with_audio: records.filter((record) => record.metadata?.audio_path).length,
      with_links: records.filter((record) => record.metadata?.user_links?.length).length,
    },
    meaning: {
      decisions,
      todos: todos.length,
      l2_todos: todos.filter(({ risk_level }) => risk_level === 'L2').length,
      avg_decisions_per_record: records.length ? Math.round((10 * decisions) / records.length) / 10 : 0,
    },
    agent: {
      total_runs: runs.length,
      done: inState('done'),
      pending: inState('awaiting_approval'),
      error: inState('error', 'aborted'),
      artifacts: documents.length,
    },
  };
}
