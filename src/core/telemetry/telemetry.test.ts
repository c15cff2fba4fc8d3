/*
 * Tests recorder and sender together on the real stored queue, with `fetch` replaced by a stub
 * that keeps the request bodies. An event of level `error` starts the sending without the timer's
 * delay, so the tests record one and wait for the result.
 */
import { beforeEach, expect, test, vi } from 'vitest';

const sent: { events: { event: string; msg?: string }[] }[] = [];
let outliving = 0;
let status = 200;
window.fetch = async (_, init) => {
  sent.push(JSON.parse(String(init?.body)));
  if (init?.keepalive) outliving++;
  return new Response('{}', { status });
};
/**
 * Imported dynamically because static imports would run before the stub is in place.
 */
const { telemetry } = await import('./telemetry');
const { sendTelemetry } = await import('./sending');

const queue = () => JSON.parse(localStorage.getItem('kx_tel_queue_v1') ?? '[]') as { event: string }[];

beforeEach(() => {
  localStorage.clear();
  // Emptied in place, since the stub goes on pushing to this same array.
  sent.length = outliving = 0;
  status = 200;
});

test('telemetry is sent only after the user has agreed, including the events from before', async () => {
  telemetry('first', 'error', 'called 13812345678');
  await sendTelemetry();
  expect(sent).toEqual([]);
  localStorage.setItem('kestro_consent', '1');
  telemetry('second', 'error');
  await vi.waitFor(() => expect(queue()).toEqual([]));
  expect(sent).toHaveLength(1);
  expect(sent[0]!.events.map(({ event, msg }) => [event, msg])).toEqual([['first', 'called [phone]'], ['second', undefined]]);
});

test('a long queue of telemetry is split into requests that browsers accept', async () => {
  // Each stack takes 1,800 bytes in UTF-8, so sixty need over 108,000 and can't fit into one batch
  // of 60,000.
  for (let index = 0; index < 60; index++) telemetry(`event ${index}`, 'info', undefined, { stack: '栈'.repeat(600) });
  localStorage.setItem('kestro_consent', '1');
  telemetry('last', 'error');
  await vi.waitFor(() => expect(queue()).toEqual([]));
  expect(sent.flatMap(({ events }) => events)).toHaveLength(61);
  // Batches are measured by their events alone; the gap up to 65,536 leaves room for the device id
  // and the punctuation.
  for (const body of sent) expect(new Blob([JSON.stringify(body)]).size).toBeLessThan(65_536);
  // The limit holds for all requests together that may outlive the page.
  expect(outliving).toBe(1);
});

test('refused telemetry stays in the queue, which drops its oldest events when it is full', async () => {
  localStorage.setItem('kestro_consent', '1');
  status = 500;
  telemetry('refused', 'error');
  await vi.waitFor(() => expect(sent).toHaveLength(1));
  expect(queue()).toHaveLength(1);
  // With the refused event, 501 were recorded; the queue keeps the last 500, so `refused` is the
  // one that goes.
  for (let index = 0; index < 500; index++) telemetry(`event ${index}`);
  expect(queue()).toHaveLength(500);
  expect(queue()[0]!.event).toBe('event 0');
});
