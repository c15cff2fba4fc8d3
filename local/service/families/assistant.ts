import type { LocalService } from '..';
import type { Call, Family } from '../http';

type StreamedEvent = [name: string, data: object];

/** There is no model here: an answer says what was asked, piece by piece, as the real one does. */
export function assistant(_: LocalService): Family {
  const answer = ({ account, body }: Call) => {
    const record = account.records.find(({ final }) => final.id === body.record_id)?.final;
    const text = `这是本地服务的示例回答。你问的是：“${String(body.message ?? body.prompt ?? '')}”。${record?.summary ?? ''}`;
    const pieces = text.match(/.{1,6}/gsu) ?? [];
    return stream([
      ['turn_start', { iteration: 0 }],
      ...(record ? [['tool_result', { id: '1', name: 'search', risk: 'L0', output: '', sources: [{ id: record.id, title: record.title, score: 0.9, available: true, accessible: true }] }] as StreamedEvent] : []),
      ...pieces.map((delta): StreamedEvent => ['text_delta', { delta }]),
      ['final_message', { text }],
      ['status', { status: 'done' }],
      ['done', { status: 'done' }],
    ]);
  };
  const run = ({ body }: Call) => ({ id: 'run', record_id: body.record_id, role: body.role, status: 'done', turns: [], pending_approvals: [], artifacts: [], final_message: '本地服务的示例结果', created_at: Date.now(), updated_at: Date.now() });
  return {
    'POST agent/chat/stream': answer,
    'POST agent/runs/stream': answer,
    'POST agent/cross-runs/stream': answer,
    'POST agent/cross-batch/stream': answer,
    'POST agent/multi-runs/stream': () => stream([['multi_done', {}]]),
    'GET agent/runs': () => ({ runs: [] }),
    'POST agent/runs': run,
    'POST agent/runs/:id/continue': run,
    'POST agent/runs/:id/approve': () => ({ commit: { sent_artifact: true } }),
    'POST agent/approve-bulk': ({ body }) => ({ results: (body.items as unknown[]).map(() => ({ ok: true })) }),
  };
}

function stream(events: StreamedEvent[], pauseMs = 30): Response {
  const encoder = new TextEncoder();
  const waiting = [...events];
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const next = waiting.shift();
      if (!next) return controller.close();
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
      controller.enqueue(encoder.encode(`event: ${next[0]}\ndata: ${JSON.stringify(next[1])}\n\n`));
    },
  });
  return new Response(body, { headers: { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' } });
}
