/*
 * Checks that changes of a recording's metadata survive one another, incomplete replies and a
 * sign-out. Each test hands `service.reset` a handler that plays the service. Except in the
 * sign-out test, a local `metadata` stands for what is stored there: a PATCH replaces it as a
 * whole, so a save that merged into an outdated state would show up as a lost key.
 */
import { service } from '../net/service.fixture';
import { expect, test } from 'vitest';
import { recordings } from '../core';
import { todos } from '../core/todos';
import { patchedFetch } from '../net/request';
import { userLeaves } from '../net/user-change';
import { saveMetadata } from './save-metadata';

test('two changes of one recording in quick succession are both stored', async () => {
  window.fetch = patchedFetch as typeof fetch;
  let metadata = {};
  service.reset(async ({ method, body }) => {
    // The delay keeps requests open long enough to overlap. Without a queue both changes would
    // read `{}`, and the later PATCH would erase the earlier one.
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

test('a reply without metadata never erases the stored metadata', async () => {
  const whole = { audio_url: '/sound', todo_status: { 0: 'done' } };
  recordings.put({ id: 'r2', metadata: whole as object });
  let metadata: object = whole;
  // The first reply lacks the metadata and the second has it. Once the list is empty, `shift`
  // gives undefined, so further replies lack it too.
  const replies = [undefined, whole];
  service.reset(({ method, body }) => {
    if (method === 'PATCH') ({ metadata } = body as { metadata: object });
    return Response.json({ ok: true, data: { id: 'r2', metadata: replies.shift() } });
  });
  await saveMetadata('r2', () => ({ user_note: 'a' }));
  expect(metadata).toEqual({ ...whole, user_note: 'a' });
  // A screen has refreshed the recording in between, also without its metadata.
  await recordings.read('r2');
  // No reply has the metadata now, so the save must reject. Merging into an empty state would
  // store the note alone and lose the rest.
  await expect(saveMetadata('r2', () => ({ user_note: 'b' }))).rejects.toThrow();
  expect(metadata).toEqual({ ...whole, user_note: 'a' });
});

test('a queued change isn’t sent after its user has signed out', async () => {
  // The service never answers: the first change stays open and the second waits for its turn.
  service.reset(() => new Promise(() => undefined));
  const saved = ['a note', 'another'].map((user_note) => saveMetadata('r1', () => ({ user_note })).then(() => 'saved', () => 'not saved'));
  // Gives the first request time to go out before the user leaves.
  await new Promise((resolve) => setTimeout(resolve));
  userLeaves();
  expect(await Promise.all(saved)).toEqual(['not saved', 'not saved']);
  expect(service.to('r1')).toHaveLength(1);
});

test('a todo ticked while speakers are being named stays ticked', async () => {
  let metadata: object = {};
  service.reset(async ({ method, body }) => {
    const isTick = method === 'POST';
    if (isTick) metadata = { ...metadata, todo_status: { 0: 'done' } };
    // Taken before the delay, so a reply shows the state at the request's arrival. A tick between
    // this read and the PATCH would be overwritten.
    const data = { id: 'r3', metadata };
    await new Promise((resolve) => setTimeout(resolve, 20));
    if (method === 'PATCH') ({ metadata } = body as { metadata: object });
    return Response.json({ ok: true, data });
  });
  const named = saveMetadata('r3', () => ({ speaker_names: { A: '张三' } }));
  await Promise.all([named, todos.change({ id: 't', record_id: 'r3' }, { status: 'done' })]);
  expect(metadata).toEqual({ speaker_names: { A: '张三' }, todo_status: { 0: 'done' } });
});
