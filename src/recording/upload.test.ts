import { expect, test } from 'vitest';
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

test.each([
  ['a fault of the service', new ServiceError('语音转写服务失败', 500, 'INTERNAL'), { failed: false, terminal: false }, ''],
  ['a right that is missing', new ServiceError('没有上传权限', 403, 'FORBIDDEN'), { failed: true, terminal: false }, '这段录音没能上传'],
  ['silence', new ServiceError('empty transcript', 500, 'ASR'), { failed: true, terminal: true }, '未识别到语音'],
])('the first try judges as every later one does: %s', async (_, error, state, title) => {
  await uploadFailed('web', { ...payload, client_ref: title }, error, {});
  const items = await offlineQueue.summary().then((all) => all.items);
  expect(items).toMatchObject([state]);
  expect([...document.querySelectorAll('.error-card h2')].at(-1)?.textContent ?? '').toBe(title);
  await offlineQueue.delete(items[0]!.id);
});
