import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import { userLeaves } from '../../net/user-change';
import { decide, groups, load } from './approvals';

test('whoever signs out while copies of a mail are being dropped lets none go as the next user', async () => {
  const pending_approvals = [{ id: '1', tool_name: 'draft_external_email', preview: { details: { to: '王总', subject: '报价', preview: '附上报价' } } }];
  const runs = ['a', 'b'].map((id) => ({ id, pending_approvals }));
  service.reset(({ url }) => (url.endsWith('approve-bulk') ? new Promise(() => undefined) : Response.json({ ok: true, data: { runs } })));
  await load('r');
  const decided = decide(groups()[0]!, true);
  await expect.poll(() => service.to('approve-bulk')).toHaveLength(1);
  userLeaves();
  expect(await decided).toBe(false);
  expect(service.to('approve')).toEqual([]);
  expect(Object.keys(localStorage).filter((key) => key.includes('unanswered'))).toEqual([]);
});
