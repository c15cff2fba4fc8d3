import { expect, test } from 'vitest';
import type { InjectedBridge } from '../shell';
import { readFiles } from './files';
import { card } from './state';

test('a file that the card lists twice waits, and is fetched, once', async () => {
  const file = (name: string) => ({ name, size: 1, durationMs: 1, synced: false });
  const idle = () => undefined;
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penSync: idle, penList: () => ({ items: [file('a'), file('b'), file('a')] }) } as unknown as InjectedBridge;
  await readFiles();
  expect(card().entries.map(({ name }) => name)).toEqual(['a', 'b']);
});
