/*
 * Tests that a template choice still waiting in the queue is dropped when the user signs out. The
 * first request never gets an answer, so the second choice has to wait behind it.
 */
import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { patchedFetch } from '../../net/request';
import { userLeaves } from '../../net/user-change';
import { chooseTemplate } from './template';

/**
 * Each click is retried until its control exists, because the sheet's module is loaded
 * asynchronously.
 */
async function choose(template: string): Promise<void> {
  chooseTemplate({ id: 'a' });
  const control = (name: string) => vi.waitFor(() => document.querySelector<HTMLElement>(`[data-kx-overlay="templates"] ${name}`)!.click());
  await control(`[data-tpl="${template}"]`);
  await control('[data-a="apply"]');
}

test('a second template choice isn’t sent after its user has signed out', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(({ method }) => (method === 'POST' ? new Promise(() => undefined) : Response.json({ ok: false })));
  await choose('classroom');
  await choose('visit');
  await vi.waitFor(() => expect(service.to('template')).toHaveLength(1));
  userLeaves();
  // Gives a second request time to show up before the count is checked again.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(service.to('template')).toHaveLength(1);
});
