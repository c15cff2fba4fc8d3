/*
 * Checks how the briefing merges answers that come late, fail or contradict what the user has
 * done. A fake service answers the requests, and the results are read from the shared briefing
 * object and its stored snapshot. That object keeps its state from test to test, so most reads are
 * forced with refresh(true) to get past the one-minute limit.
 */
import { service } from '../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { briefing } from './briefing';

test('a late reply doesn’t bring decided drafts back, and a failed read isn’t shown as an empty list', async () => {
  let pending = 1;
  const held: (() => void)[] = [];
  service.reset(({ url }) => {
    if (url.includes('initiatives')) return new Response('', { status: 500 });
    const reply = Response.json({ ok: true, data: { pending_total: pending } });
    // The reply is built before it is held, so it still says 1 when it is released after pending
    // has become 0.
    return url.endsWith('workspace/runs') && pending ? new Promise((resolve) => held.push(() => resolve(reply))) : reply;
  });
  const reading = briefing.refresh();
  await vi.waitFor(() => expect(held).toHaveLength(1));
  expect(briefing.outcome.matters).toBe('loading');
  pending = 0;
  await briefing.refreshRuns();
  // The older answer arrives last. Its call has a lower number than that of refreshRuns, so
  // readParts drops the runs; the result is false because the initiatives failed.
  held[0]!();
  expect(await reading).toBe(false);
  expect(briefing.now?.pending).toBe(0);
  expect(briefing.outcome).toEqual({ matters: 'failed', drafts: 'read', people: 'read', memory: 'read' });
});

test('a settled follow-up stays hidden while the service still lists it, also after a restart', async () => {
  service.reset(() => Response.json({ ok: true, data: { initiatives: [{ id: 'a' }, { id: 'b' }] } }));
  await briefing.refreshInitiatives();
  briefing.settle('a');
  // The snapshot is what the next start shows, so it stands for the restart here.
  const cached = () => JSON.parse(localStorage.getItem('od_ag_cache_v1')!).data.inits;
  expect([briefing.now?.inits, cached()]).toEqual([[{ id: 'b' }], [{ id: 'b' }]]);
  await briefing.refreshInitiatives();
  expect([briefing.now?.inits, cached()]).toEqual([[{ id: 'b' }], [{ id: 'b' }]]);
});

test('a failed read of the promises hides no follow-up: one that was kept may have been taken up again', async () => {
  service.reset(() => Response.json({ ok: true, data: { commitments: [{ id: 'a', status: 'fulfilled' }] } }));
  await briefing.refresh(true);
  expect(briefing.now?.kept).toEqual(['a']);
  // Without a network, the follow-ups stay as they were, too.
  service.reset(() => Promise.reject(new TypeError('Failed to fetch')));
  // A lost connection makes readKept reject, so the old ids stay. The 500 below makes it resolve
  // with an empty list instead.
  await briefing.refresh(true);
  expect(briefing.now?.kept).toEqual(['a']);
  service.reset(({ url }) => url.includes('commitments') ? new Response('', { status: 500 }) : Response.json({ ok: true, data: {} }));
  await briefing.refresh(true);
  expect(briefing.now?.kept).toEqual([]);
});

test('after the device’s clock was set back, the service is asked again', async () => {
  service.reset(() => Response.json({ ok: true, data: {} }));
  await briefing.refresh(true);
  // The last read now lies 3,600,000 ms ahead. Without Math.abs in refresh, the difference would
  // be negative, thus below 60,000, and the data would pass as fresh.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000);
  service.calls = [];
  await briefing.refresh();
  vi.restoreAllMocks();
  expect(service.to('workspace/runs')).toHaveLength(1);
});

test('a topic’s count is a number, also when it was sent as a text: "0" would be shown', async () => {
  // As a text, "0" is truthy and would pass a check that hides the number 0.
  service.reset(() => Response.json({ ok: true, data: { topics: [{ name: '预算', count: '0' }] } }));
  await briefing.refresh(true);
  expect(briefing.now?.topics).toEqual([{ name: '预算', count: 0 }]);
});
