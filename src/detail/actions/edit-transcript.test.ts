/*
 * Runs the transcript editor against an imitated service whose `record` stands for what is stored
 * there. The tests cover a save that is stored although its answer is lost, typed text that must
 * be kept when the page is hidden, and a save that overtakes the read of the newest transcript.
 */
import { service } from '../../net/service.fixture';
import { expect, test, vi } from 'vitest';
import { recordings } from '../../core';
import { own } from '../../net/own';
import { patchedFetch } from '../../net/request';
import { signIn } from '../../net/user.fixture';
import { editTranscript } from './edit-transcript';
import { UnsavedCorrections } from './unsaved-corrections';

test('a save whose answer was lost causes no conflict question at the next save', async () => {
  window.fetch = patchedFetch as typeof fetch;
  const record = { id: 'a', transcript: '周五发布。' };
  let isLineBad = true;
  service.reset(({ method, body }) => {
    if (method === 'PATCH') Object.assign(record, body);
    // The change is stored before the connection fails: the service now has 周四发布。 while the editor
    // still bases its text on 周五发布。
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
  // The newest transcript equals the text tried before, so the editor takes it as the base of this
  // correction and not as a change made elsewhere.
  await save('周三发布。');
  expect(record.transcript).toBe('周三发布。');
});

test('typed text is stored before any other listener learns that the page is hidden', () => {
  signIn();
  let kept: unknown;
  // Registered before the editor's own listener, so it would run first if that one didn't capture.
  document.addEventListener('visibilitychange', () => (kept = own.get('kx_unsaved_words')), { once: true });
  editTranscript({ id: 'b', transcript: '周五发布。' });
  // Editors of earlier tests may still be in the page; the last one belongs to this test.
  const field = [...document.querySelectorAll<HTMLTextAreaElement>('#kx-tx-edit')].at(-1)!;
  field.value = '周四发布。';
  field.dispatchEvent(new Event('input'));
  document.dispatchEvent(new Event('visibilitychange'));
  expect(kept).toMatchObject({ b: [{ text: '周四发布。' }] });
});

test('a correction that is saved before the newest transcript has arrived doesn’t undo that', async () => {
  window.fetch = patchedFetch as typeof fetch;
  const record = { id: 'c', transcript: '第一句。第二句。第三句。' };
  // Holds back the answers to reads, so that the test decides when each arrives. Their content is
  // fixed when the request is made.
  const answers: (() => void)[] = [];
  service.reset(({ method, body }) => {
    if (method === 'PATCH') Object.assign(record, body);
    const answer = Response.json({ ok: true, data: { ...record, summary: '好' } });
    return method === 'GET' ? new Promise((resolve) => answers.push(() => resolve(answer))) : answer;
  });
  signIn();
  const shown = recordings.put({ ...record });
  new UnsavedCorrections('c').keep({ text: '第一句改。第二句。第三句。', corrects: record.transcript });
  record.transcript = '第一句。第二句。第三句在别处改。';
  editTranscript(shown);
  [...document.querySelectorAll<HTMLButtonElement>('#kx-tx-save')].at(-1)!.click();
  // The editor's own read is answered first, while the save still waits for its read. The field
  // holds the text it started with, so only the entry in `saving` stops the editor from changing
  // the base of the correction.
  for (const request of [0, 1]) {
    await vi.waitFor(() => expect(answers).toHaveLength(2));
    answers[request]!();
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  // Both changes survive: the first sentence from this editor, the third from elsewhere.
  await vi.waitFor(() => expect(record.transcript).toBe('第一句改。第二句。第三句在别处改。'));
});
