import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { recordings } from '../../core';
import { patchedFetch } from '../../net/request';
import { editTranscript } from './edit-transcript';

test('nobody is asked about their own words when only the answer to saving them was lost', async () => {
  window.fetch = patchedFetch as typeof fetch;
  const record = { id: 'a', transcript: '周五发布。' };
  let isLineBad = true;
  service.reset(({ method, body }) => {
    if (method === 'PATCH') Object.assign(record, body);
    if (method === 'PATCH' && isLineBad) throw new TypeError('Failed to fetch');
    return Response.json({ ok: true, data: { ...record, summary: '好' } });
  });
  editTranscript(recordings.put({ ...record }));
  const save = async (text: string) => {
    const field = document.querySelector<HTMLTextAreaElement>('#kx-tx-edit')!;
    const button = document.querySelector<HTMLButtonElement>('#kx-tx-save')!;
    field.value = text;
    field.dispatchEvent(new Event('input'));
    button.click();
    await vi.waitFor(() => expect(button.disabled).toBe(false));
  };
  await save('周四发布。');
  expect(record.transcript).toBe('周四发布。');
  isLineBad = false;
  await save('周三发布。');
  expect(record.transcript).toBe('周三发布。');
});
