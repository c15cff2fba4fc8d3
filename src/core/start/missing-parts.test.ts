/*
 * Sends two Vite preload errors through the installed listener: one built with an iframe's
 * constructors, which must stay silent, and one with the page's own, which must open a dialog.
 */
import { expect, test } from 'vitest';
import { $ } from '../dom';
import { installMissingParts } from './missing-parts';

/**
 * The listener decides in a timer set during the dispatch; this later timer ends after it.
 */
const nextTask = () => new Promise((resolve) => setTimeout(resolve, 1));

test('failed imports of this page are reported, and not those of the page before a reload', async () => {
  installMissingParts();
  const fail = ({ Event, TypeError }: typeof globalThis) =>
    dispatchEvent(Object.assign(new Event('vite:preloadError'), { payload: new TypeError('Importing a module script failed.') }));
  const other = document.createElement('iframe');
  document.body.append(other);
  fail(other.contentWindow as unknown as typeof globalThis);
  await nextTask();
  expect($('[role=alertdialog], [role=dialog]')).toBeNull();
  fail(globalThis);
  await nextTask();
  expect($('[role=alertdialog], [role=dialog]')!.textContent).toContain('这部分没有加载出来');
  other.remove();
});
