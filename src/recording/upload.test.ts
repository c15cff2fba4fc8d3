/*
 * Runs `upload` with refusals that a fake shell passes on from the service, and checks what the
 * user sees and what the queue keeps. Each test sets its answer first; page, storage and queue are
 * shared between the tests.
 */
import { beforeEach, expect, test } from 'vitest';
import { define } from '../core';
import { clearTokens, saveTokens } from '../net/session/tokens';
import { uploadQueue, type NativeUploadPayload } from '../pipeline';
import { upload } from './upload';

const payload: NativeUploadPayload = { id: 'one', title: '没能转写的', duration_sec: 5, client_ref: 'key', dft: '' };
const titles = () => [...document.querySelectorAll('.error-card h2')].map(({ textContent }) => textContent);

const answer = (status: number, code: string, message: string) => {
  const body = JSON.stringify({ ok: false, error: { code, message } });
  // The outer `ok` says that the shell got an answer; the refusal is in `status` and `body`.
  window.KestroNative = { uploadRecording: async () => ({ ok: true, status, body }) };
};

beforeEach(() => {
  define({ loadList: async () => undefined });
  saveTokens({ access: 'token' });
  window.fetch = async () => Response.json({ ok: false, error: { code: 'NOT_FOUND' } });
});

test('the next user isn’t told of a failed upload of the user before', async () => {
  localStorage.setItem('kestro_user', '{"id":"next"}');
  answer(403, 'FORBIDDEN', '没有上传权限');
  // The owner differs from the stored user, so the failure is kept without a card.
  await upload('native', payload, { owner: 'before' });
  expect(titles()).toEqual([]);
  localStorage.removeItem('kestro_user');
});

test('a user who has signed out during the upload is told that it waits for the next sign-in', async () => {
  // Takes back the token from `beforeEach`: without one the toast speaks of signing in, not of a
  // bad network.
  clearTokens();
  answer(401, 'UNAUTHORIZED', 'signed out');
  await upload('native', payload, {});
  expect(document.getElementById('kx-toast')!.textContent).toBe('原音已存本机 · 登录后自动上传');
});

test.each([
  ['a fault of the service', [500, 'INTERNAL', '语音转写服务失败'], { failed: false, terminal: false }, undefined],
  ['a missing permission', [403, 'FORBIDDEN', '没有上传权限'], { failed: true, terminal: false }, '这段录音没能上传'],
  ['silence', [500, 'ASR', 'empty transcript'], { failed: true, terminal: true }, '未识别到语音'],
] as const)('the first try treats a refusal like every later one: %s', async (_, refusal, state, title) => {
  const [status, code, message] = refusal;
  answer(status, code, message);
  expect(await upload('native', { ...payload, id: code }, {})).toBe(false);
  // The code serves as the recording's id, so that each row finds its own item.
  const items = (await uploadQueue.summary()).items.filter(({ nativeId }) => nativeId === code);
  expect(items).toMatchObject([state]);
  expect(titles().at(-1)).toBe(title);
  await uploadQueue.delete(items[0]!.id);
});
