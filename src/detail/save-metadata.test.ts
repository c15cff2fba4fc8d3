import { service } from '../net/service.fixture';
import { expect, test } from 'vitest';
import { patchedFetch } from '../net/request';
import { userLeaves } from '../net/user-change';
import { saveMetadata } from './save-metadata';

test('two changes of one recording both stay, however quickly they follow each other', async () => {
  window.fetch = patchedFetch as typeof fetch;
  let metadata = {};
  service.reset(async ({ method, body }) => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    if (method === 'PATCH') ({ metadata } = body as { metadata: object });
    return Response.json({ ok: true, data: { id: 'r1', metadata } });
  });
  await Promise.all([
    saveMetadata('r1', () => ({ user_note: 'a note' })),
    saveMetadata('r1', ({ speaker_names }) => ({ speaker_names: { ...speaker_names, A: '张三' } })),
  ]);
  expect(metadata).toEqual({ user_note: 'a note', speaker_names: { A: '张三' } });
});

test('a change that waits for its turn is never sent as the next user', async () => {
  service.reset(() => new Promise(() => undefined));
  const saved = ['r1', 'r2'].map((id) => saveMetadata(id, () => ({ user_note: 'a note' })).then(() => 'saved', () => 'not saved'));
  await new Promise((resolve) => setTimeout(resolve));
  userLeaves();
  expect(await Promise.all(saved)).toEqual(['not saved', 'not saved']);
  expect(service.to('r2')).toEqual([]);
});
