import { expect, test } from 'vitest';
import type { InjectedBridge } from '../shell';
import { readFiles, readLedger } from './files';
import { card, changeCard, unsynced } from './state';

test('a file that the card lists twice is shown once', async () => {
  const file = (name: string) => ({ name, size: 1, durationMs: 1, synced: false });
  const idle = () => undefined;
  const penList = () => ({ items: [file('a'), file('b'), file('a')] });
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penSync: idle, penList } as unknown as InjectedBridge;
  await readFiles();
  expect(card().entries.map(({ name }) => name)).toEqual(['a', 'b']);
});

test('during a long transfer, finished files are marked as synced', async () => {
  window.KestroNative = { penLedger: () => ({ items: { a: { import_id: '1' }, b: {} } }) } as unknown as InjectedBridge;
  changeCard({ syncing: true, entries: ['a', 'b'].map((name) => ({ name, size: 1, durationMs: 1, synced: false })) });
  await readLedger();
  expect(unsynced(card()).map(({ name }) => name)).toEqual(['b']);
});
