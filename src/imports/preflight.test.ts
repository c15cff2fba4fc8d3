/*
 * Tests when a picked file is reported as a double, with a fake shell that returns the same item
 * on each choice.
 */
import { expect, test, vi } from 'vitest';
import { toast } from '../core';
import { addStaged, pickInShell } from './preflight';

test('only a file that was listed before the choice is called a double', async () => {
  const items = [{ id: 'one', name: '会.wav', size: 1, mime: '' }];
  const pickImportFiles = async () => {
    // The shell lists a file while it is still copying others.
    addStaged(items);
    return { items };
  };
  window.KestroNative = { pickImportFiles };
  const shown = () => document.querySelector('#kx-toast')!.textContent;
  toast('');
  await pickInShell();
  // Gives a late toast the chance to appear before its absence is checked.
  await new Promise((resolve) => setTimeout(resolve));
  expect(shown()).toBe('');
  await pickInShell();
  await vi.waitFor(() => expect(shown()).toBe('该文件已在导入列表中'));
});
