import { expect, test } from 'vitest';
import type { InjectedBridge } from '../shell';
import { readFiles, readNotes } from './files';
import { card, changeCard, unsynced } from './state';

test('a file that the card lists twice waits, and is fetched, once', async () => {
  const file = (name: string) => ({ name, size: 1, durationMs: 1, synced: false });
  const idle = () => undefined;
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penSync: idle, penList: () => ({ items: [file('a'), file('b'), file('a')] }) } as unknown as InjectedBridge;
  await readFiles();
  expect(card().entries.map(({ name }) => name)).toEqual(['a', 'b']);
});

test('during a long transfer, what has arrived no longer waits', async () => {
  window.KestroNative = { penLedger: () => ({ items: { a: { import_id: '1' }, b: {} } }) } as unknown as InjectedBridge;
  changeCard({ syncing: true, entries: ['a', 'b'].map((name) => ({ name, size: 1, durationMs: 1, synced: false })) });
  await readNotes();
  expect(unsynced(card()).map(({ name }) => name)).toEqual(['b']);
});
