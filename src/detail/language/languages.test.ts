/*
 * Runs language choices against a simulated service to check in which order saves take effect and
 * what a refresh leaves in place. The service's answers are delayed or withheld to bring about
 * overlaps that would otherwise depend on luck. Each test uses a recording id of its own, because
 * the modules under test keep their state from one test to the next.
 */
import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import { recordings, type Recording } from '../../core';
import { patchedFetch } from '../../net/request';
import { saveMetadata } from '../save-metadata';
import { chooseLanguage, languageOf, saveLanguage } from './languages';

test('the last of two language choices is stored, even if the first request takes longer', async () => {
  window.fetch = patchedFetch as typeof fetch;
  let kept = '';
  let delayMs = 60;
  service.reset(async ({ body }) => {
    // The delay shrinks before it is used: 30 ms for the first request, 0 for the second. Sent
    // side by side, the first would finish last and leave `en`.
    await new Promise((resolve) => setTimeout(resolve, (delayMs -= 30)));
    kept = (body as { lang: string }).lang;
    return Response.json({ ok: true, data: {} });
  });
  const record = { id: 'r1' } as Recording;
  for (const language of ['en', 'ja']) chooseLanguage(record, language);
  expect(await saveLanguage('r1')).toBe(true);
  // Leaves time for a late first request, which would still overwrite `kept`.
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(kept).toBe('ja');
});

test('a language chosen while other metadata is being saved isn’t overwritten', async () => {
  window.fetch = patchedFetch as typeof fetch;
  let metadata: object = {};
  service.reset(async ({ method, url, body }) => {
    if (method === 'PATCH') {
      // The PATCH replaces the whole metadata after 50 ms, so a language stored during the wait
      // would be lost.
      await new Promise((resolve) => setTimeout(resolve, 50));
      ({ metadata } = body as { metadata: object });
    }
    if (url.endsWith('view-lang')) metadata = { ...metadata, view_lang: (body as { lang: string }).lang };
    return Response.json({ ok: true, data: { id: 'r2', metadata } });
  });
  const named = saveMetadata('r2', () => ({ speaker_names: { A: '张三' } }));
  // The choice has to fall into those 50 ms, so the test waits until the PATCH has reached the
  // service.
  await expect.poll(() => service.calls.some(({ method }) => method === 'PATCH')).toBe(true);
  chooseLanguage({ id: 'r2' } as Recording, 'en');
  await Promise.all([named, saveLanguage('r2')]);
  expect(metadata).toEqual({ speaker_names: { A: '张三' }, view_lang: 'en' });
});

test('a chosen language survives a refresh of the recording before the choice is saved', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(() => Response.json({ ok: true, data: {} }));
  chooseLanguage(recordings.put({ id: 'r3' }), 'en');
  // This copy has no language, like a reply that knows nothing of the choice yet.
  recordings.put({ id: 'r3' });
  await saveLanguage('r3');
  expect(languageOf(recordings.get('r3')!, 'minutes')).toBe('en');
});

test('without an unsaved choice, nothing waits for other changes of the recording', async () => {
  window.fetch = patchedFetch as typeof fetch;
  service.reset(() => new Promise(() => undefined));
  void saveMetadata('r4', () => ({ speaker_names: {} }));
  // The PATCH above never gets an answer. If `saveLanguage` queued behind it, the timer would win
  // after 500 ms and give undefined instead of true.
  expect(await Promise.race([saveLanguage('r4'), new Promise((resolve) => setTimeout(resolve, 500))])).toBe(true);
});
