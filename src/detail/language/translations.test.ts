/*
 * Checks that choices of display language for one recording reach the service in the order they
 * were made.
 */
import { service } from '../../net/service.fixture';
import { expect, test } from 'vitest';
import type { Recording } from '../../core';
import { patchedFetch } from '../../net/request';
import { chooseLanguage, saveLanguage } from './translations';

test('of two languages chosen in a row the last one is kept, however late the first choice arrives', async () => {
  window.fetch = patchedFetch as typeof fetch;
  let kept = '';
  // The first request takes 30 ms and the second 0 ms. Sent side by side, 'en' would arrive last
  // and be kept.
  let delayMs = 60;
  service.reset(async ({ body }) => {
    await new Promise((resolve) => setTimeout(resolve, (delayMs -= 30)));
    kept = (body as { lang: string }).lang;
    return Response.json({ ok: true, data: {} });
  });
  const record = { id: 'r1' } as Recording;
  for (const language of ['en', 'ja']) chooseLanguage(record, language);
  expect(await saveLanguage('r1')).toBe(true);
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(kept).toBe('ja');
});
