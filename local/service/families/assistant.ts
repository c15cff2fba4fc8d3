import type { LocalService } from '..';
import type { Todo } from '../../../src/core/todos/todo';
import type { StreamEvent } from '../../../src/net/event-stream';
import { carryOut, continueRun, decide, workOf } from '../agent';
import { notFound, Refusal, wordsOf, type Call, type Family } from '../http';
import type { Account } from '../store';
import { changeTodo, gatherTodos } from '../todos';

/** For tests: cuts the connection of an answer after this many events. The work itself is finished. */
export const interruption: { afterEvents?: number } = {};

export function assistant({ store }: LocalService): Family {
  const recordOf = ({ account, body }: Call) => account.records.find(({ final }) => final.id === body.record_id)?.final;

  const answer = (call: Call) => {
    const { account, body, request } = call;
    const { answers } = workOf(account);
    const key = String(request.headers['idempotency-key'] ?? '');
    const prompt = String(body.message ?? body.prompt ?? '');
    const events = answers[key] ?? carryOut(account, { prompt, record: recordOf(call), role: body.role as string });
    if (key) answers[key] = events;
    store.changed();
    return stream(events);
  };

  const settle = (account: Account, runId: string, approvalId: string, approved: boolean, editedBody?: string) => {
    const decision = decide(account, runId, approvalId, approved, editedBody);
    store.changed();
    return decision;
  };

  return {
    'POST agent/chat/stream': answer,
    'POST agent/runs/stream': answer,
    'POST agent/cross-runs/stream': answer,
    'POST agent/cross-batch/stream': (call) => {
      const { account, body } = call;
      if (body.mode !== 'batch_l0') return answer({ ...call, body: { ...body, prompt: '整理笔记' } });
      const wanted = body.record_ids as string[];
      const isSimple = ({ record_id = '', risk_level = 'L0', status }: Todo) =>
        wanted.includes(record_id) && risk_level === 'L0' && status === 'open';
      const simple = gatherTodos(account).filter(isSimple);
      for (const { id } of simple) changeTodo(account, id, 'status', 'done');
      return answer(call);
    },
    'POST agent/multi-runs/stream': (call) => {
      const { account, body } = call;
      const eventsOf = (role: string) =>
        carryOut(account, { prompt: '', record: recordOf(call), role })
          .map(({ name, data }) => ({ name, data: { ...(data as object), role } }) as StreamEvent);
      const all = (body.roles as string[]).map(eventsOf);
      store.changed();
      const longest = Math.max(...all.map((events) => events.length));
      const mixed = Array.from({ length: longest }, (_, place) => all.flatMap((events) => events[place] ?? [])).flat();
      return stream([...mixed, { name: 'multi_done', data: {} }], 5);
    },
    'GET agent/runs': ({ account, query }) => {
      const { runs } = workOf(account);
      return { runs: runs.filter(({ record_id = '' }) => record_id === query.get('record_id')) };
    },
    'POST agent/runs': (call) => {
      carryOut(call.account, { prompt: '', record: recordOf(call), role: call.body.role as string });
      return workOf(call.account).runs[0];
    },
    'POST agent/runs/:id/continue': ({ account, params, body }) =>
      continueRun(account, params.id!, String(body.instruction)) ?? notFound(),
    'POST agent/runs/:id/approve': ({ account, params, body }) => {
      const { approval_id, approved, edited_body } = body;
      const decision = settle(account, params.id!, String(approval_id), approved === true, edited_body as string | undefined);
      if (decision === 'unknown') return notFound();
      if (decision === 'decided-otherwise') return new Refusal(409, 'ALREADY_DECIDED', '这条已经处理过了');
      return { commit: decision };
    },
    'POST agent/approve-bulk': ({ account, body }) => ({
      results: (body.items as { run_id: string; approval_id: string; approved: boolean }[]).map(({ run_id, approval_id, approved }) => ({
        ok: typeof settle(account, run_id, approval_id, approved) === 'object',
      })),
    }),
    'POST records/:id/action-ledger/clear-rejected': () => ({}),
  };
}

function stream(events: StreamEvent[], pauseMs = 30): Response {
  const encoder = new TextEncoder();
  const waiting = events.slice(0, interruption.afterEvents);
  const breaksOff = waiting.length < events.length;
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const next = waiting.shift();
      if (!next) return breaksOff ? controller.error(new Error('interrupted')) : controller.close();
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      controller.enqueue(encoder.encode(`event: ${next.name}\ndata: ${wordsOf(next.data)}\n\n`));
    },
  });
  return new Response(body, { headers: { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' } });
}
