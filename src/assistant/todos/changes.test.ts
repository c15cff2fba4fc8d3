import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import { patchedFetch } from '../../net/request';
import { tickTodo } from './changes';

test('ticking a todo whose recording was deleted on another device says so', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(() => Response.json({ ok: false, error: { code: 'NOT_FOUND' } }, { status: 404 }));
  await tickTodo({ id: 't', record_id: 'r', title: '报价' });
  expect(document.querySelector('#kx-toast')?.textContent).toBe('这条录音已经在别处删除了');
});
