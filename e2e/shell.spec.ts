import { expect, test } from './site';

test('the app starts inside the shell', async ({ page, person }) => {
  await person.openInShell();
  await expect(page.getByText('还没有录音')).toBeVisible();
});
