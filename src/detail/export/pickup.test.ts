/*
 * Checks what opening an export message does: a failed export is retried and, if that is refused,
 * its recording is shown unless the user has moved on or changed; a ready export isn't fetched
 * from another site.
 */
import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { App } from '../../core';
import { kindOf } from '../../core/message-kinds';
import { arriveAt } from '../../core/places/place';
import { patchedFetch } from '../../net/request';
import { userLeaves } from '../../net/user-change';
import { installPickup } from './pickup';

test.each([
  ['opens its recording', () => undefined, 1],
  ['opens nothing once the user has gone elsewhere', () => arriveAt({ view: 'transcript' }), 0],
  ['opens nothing for the next user', userLeaves, 0],
])('an export that can’t be retried %s', async (_, interrupt, shown) => {
  window.fetch = patchedFetch as typeof fetch;
  App._switchTo = vi.fn();
  App.setActive = () => Promise.resolve();
  let answer = () => undefined as void;
  // The response is held back until `answer` is called, so that `interrupt` happens while the
  // retry is under way.
  service.reset(() => new Promise((resolve) => (answer = () => resolve(Response.json({ ok: false })))));
  arriveAt({ view: 'rec' });
  installPickup();
  const message = { id: 'm', category: 'export_failed', created_at: '', payload: { job_id: 'j', record_id: 'a' } };
  const tried = kindOf(message).open!(message);
  await vi.waitFor(() => expect(service.to('retry')).toHaveLength(1));
  interrupt();
  answer();
  await tried;
  expect(App._switchTo).toHaveBeenCalledTimes(shown);
});

// URL parsing drops tabs and line breaks and reads a backslash as a slash, so both paths amount to
// `//elsewhere.example/a.pdf`, which names another host.
test.each(['/\t/elsewhere.example/a.pdf', '/\n\\elsewhere.example/a.pdf'])(
  'a message doesn’t fetch its file from another site: %j',
  async (url) => {
    const opened = vi.spyOn(XMLHttpRequest.prototype, 'open');
    installPickup();
    const message = { id: 'm', category: 'export_ready', created_at: '', payload: { url } };
    await kindOf(message).open!(message);
    expect(opened).not.toHaveBeenCalled();
  },
);
