import { service } from '../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { briefing } from './briefing';

test('an answer from before a change brings nothing back, and what could not be read is not called nothing', async () => {
  let pending = 1;
  const held: (() => void)[] = [];
  service.reset(({ url }) => {
    if (url.includes('initiatives')) return new Response('', { status: 500 });
    const reply = Response.json({ ok: true, data: { pending_total: pending } });
    return url.endsWith('workspace/runs') && pending ? new Promise((resolve) => held.push(() => resolve(reply))) : reply;
  });
  const reading = briefing.refresh();
  await vi.waitFor(() => expect(held).toHaveLength(1));
  expect(briefing.outcome.matters).toBe('loading');
  pending = 0;
  await briefing.refreshRuns();
  held[0]!();
  expect(await reading).toBe(false);
  expect(briefing.now?.pending).toBe(0);
  expect(briefing.outcome).toEqual({ matters: 'failed', drafts: 'read', people: 'read' });
});

test('a follow-up that was settled stays away, whatever the service still says, and on the next start', async () => {
  service.reset(() => Response.json({ ok: true, data: { initiatives: [{ id: 'a' }, { id: 'b' }] } }));
  await briefing.refreshInitiatives();
  briefing.settle('a');
  const kept = () => JSON.parse(localStorage.getItem('od_ag_cache_v1')!).data.inits;
  expect([briefing.now?.inits, kept()]).toEqual([[{ id: 'b' }], [{ id: 'b' }]]);
  await briefing.refreshInitiatives();
  expect([briefing.now?.inits, kept()]).toEqual([[{ id: 'b' }], [{ id: 'b' }]]);
});
