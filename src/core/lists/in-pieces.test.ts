/*
 * Follows one list through its life with pieces of two parts: first drawing, completion, growth
 * and removal.
 */
import { html, render } from 'lit-html';
import { expect, test } from 'vitest';
import { inPieces } from './in-pieces';

test('a long list is drawn piece by piece from its beginning, until it is complete or removed', async () => {
  const host = document.createElement('div');
  document.body.append(host);
  const list = (...parts: number[]) => html`${inPieces(parts.map((part) => html`<p>${part}</p>`), 2)}`;
  const shown = () => host.textContent!.trim();
  render(list(1, 2, 3, 4, 5), host);
  const first = host.querySelector('p');
  expect(shown()).toBe('12');
  await expect.poll(shown).toBe('12345');
  // Later pieces must extend the list and leave the elements already drawn in place.
  expect(host.querySelector('p')).toBe(first);
  render(list(1, 2, 3, 4, 5, 6, 7, 8, 9), host);
  // Six at once, not two: the first list raised the drawn count from 2 to 4 to 6, past its five
  // parts, and a redraw never lowers it.
  expect(shown()).toBe('123456');
  render(html`nothing`, host);
  // Leaves time for a pending step, which must find the list disconnected and stop.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(shown()).toBe('nothing');
});
