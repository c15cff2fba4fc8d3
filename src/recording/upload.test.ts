import { expect, test, vi } from 'vitest';
import { App } from '../core';
import { takeTurnsOnDisk } from '../core/one-disk.fixture';
import { ServiceError } from '../net';
import { offlineQueue, type WebUploadPayload } from '../pipeline';
import { uploadFailed } from './upload';

takeTurnsOnDisk();

const payload: WebUploadPayload = { blob: new Blob(['said']), title: '没能转写的', duration_sec: 5, audioExt: 'webm', client_ref: 'key', dft: '', language: 'zh' };
const button = () => document.querySelector<HTMLElement>('.error-card [data-act="primary"]');

test('whoever has signed in since hears nothing of an upload of the one before that fails', async () => {
  localStorage.setItem('kestro_user', '{"id":"next"}');
  await uploadFailed('web', payload, new ServiceError('语音转写服务失败', 500, 'INTERNAL'), { owner: 'before' });
  expect(button()).toBeNull();
  localStorage.removeItem('kestro_user');
});

test('the button of a refused upload works on this recording, not on the one that is open', async () => {
  const asked: string[] = [];
  window.fetch = async (input) => {
    asked.push(String(input));
    return Response.json({ ok: true });
  };
  App.activeRecord = { id: 'older' };
  await uploadFailed('web', payload, new ServiceError('语音转写服务失败', 500, 'INTERNAL'), {});
  const isStopped = async () => (await offlineQueue.summary()).items.find(({ title }) => title === payload.title)!.failed;
  expect(await isStopped()).toBe(true);
  button()!.click();
  await vi.waitFor(async () => expect(await isStopped()).toBe(false));
  expect(asked).toEqual([]);
});
