/*
 * Opens the real panel with one source of 3000 rows and checks that scrolling draws more of them.
 * The styles are imported because the results box must have its real layout to scroll.
 */
import { expect, test, vi } from 'vitest';
import '../core/styles/index.css';
import { $, $$ } from '../core';
import { openSearch } from './panel';

test('only the visible ones of thousands of results are drawn', async () => {
  // Only rows with `open` are drawn as buttons with `data-type`, which `drawn` counts.
  const rows = Array.from({ length: 3000 }, (_, place) => ({ title: `决定 ${place}`, sub: '', open: () => undefined }));
  openSearch([{ type: 'record', heading: '录音', find: async () => rows }]);
  const field = $<HTMLInputElement>('#kx-gsearch-input')!;
  field.value = '决定';
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  const drawn = () => $$('[data-type="record"]').length;
  await vi.waitFor(() => expect(drawn()).toBeGreaterThan(0));
  const first = drawn();
  expect(first).toBeLessThan(100);
  const results = $('#kx-gsearch-results')!;
  expect(results).toHaveProperty('textContent', expect.stringContaining('录音 (3000)'));
  results.scrollTop = results.scrollHeight;
  await vi.waitFor(() => expect(drawn()).toBeGreaterThan(first));
});
