/*
 * Holds back the service's answer to a translation until the user has left, then checks that the
 * late answer leaves no trace on the screen, in the stored history or at the service.
 */
import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import { userLeaves } from '../../net/user-change';
import { enter } from '.';
import { textScreen, openText } from './open';

test('the next user finds nothing of a text, even if its translation comes late', async () => {
  let answer = (): void => undefined;
  service.reset(({ url }) => {
    if (!url.endsWith('translate/text')) return Response.json({ ok: true, data: { items: [] } });
    return new Promise((resolve) => (answer = () => resolve(Response.json({ ok: true, data: { translated: 'secret' } }))));
  });
  openText('秘密');
  const visit = new AbortController();
  enter({ view: document.body.appendChild(document.createElement('div')), signal: visit.signal });
  // Until the request is out, `answer` is still the empty function, and calling it would release
  // nothing.
  await expect.poll(() => service.to('translate/text')).toHaveLength(1);
  userLeaves();
  visit.abort();
  answer();
  // Nothing signals that a late answer was dropped, so the code gets a fixed time to act on it.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([textScreen.text, textScreen.translation, localStorage.getItem('od_text_history')]).toEqual(['', '', null]);
  expect(service.to('translate-sessions').filter(({ method }) => method === 'POST')).toEqual([]);
});
