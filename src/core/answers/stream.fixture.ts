/**
 * Builds a finished event-stream response from name and data pairs, with a blank line closing each
 * event.
 */
export type SentEvent = readonly [name: string, data: object];

/** A streamed reply that has ended. */
export function streamOf(...events: SentEvent[]): Response {
  const blocks = events.map(([name, data]) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`);
  return new Response(blocks.join(''), { headers: { 'Content-Type': 'text/event-stream' } });
}
