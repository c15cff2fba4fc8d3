/*
 * Runs the list, ledger and transfer functions against a fake `window.KestroNative`, then looks at
 * the shared card state or at what `penSync` was given. Fakes for `readFiles` and `fetchFiles`
 * need `penScan`, `penList`, `penSync` and `penStatus`, even those a case never calls, because
 * `knowsCards` asks for all four. Each transfer test first sets `syncing` to false, since
 * `fetchFiles` returns at once while it is true.
 */
import { expect, test, vi } from 'vitest';
import type { InjectedBridge } from '../shell';
import { KestroAuth } from '../net';
import { signIn } from '../net/user.fixture';
import { fetchFiles, readFiles, readLedger } from './files';
import { settings } from './settings';
import { card, changeCard, unsynced } from './state';

test('a file that the card lists twice is shown once', async () => {
  const file = (name: string) => ({ name, size: 1, durationMs: 1, synced: false });
  const idle = () => undefined;
  const penList = () => ({ items: [file('a'), file('b'), file('a')] });
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penSync: idle, penList } as unknown as InjectedBridge;
  await readFiles();
  expect(card().entries.map(({ name }) => name)).toEqual(['a', 'b']);
});

test('files that the shell has imported are marked as synced before the card lists them again', async () => {
  // The fake has no `penList`, so the mark on 'a' can come only from the ledger. 'b' is in the
  // ledger too, but without an `import_id` it still waits.
  window.KestroNative = { penLedger: () => ({ items: { a: { import_id: '1' }, b: {} } }) } as unknown as InjectedBridge;
  changeCard({ entries: ['a', 'b'].map((name) => ({ name, size: 1, durationMs: 1, synced: false })) });
  await readLedger();
  expect(unsynced(card()).map(({ name }) => name)).toEqual(['b']);
});

test('a transfer ends with the new list of files: until then, nothing is offered or fetched again', async () => {
  const idle = () => undefined;
  const file = (synced: boolean) => ({ name: 'a', size: 1, durationMs: 1, synced });
  // Holds the `resolve` of the pending `penList`, so the test decides when the new list arrives.
  let list = (_: { items: object[] }) => {};
  const penList = vi.fn(() => new Promise((resolve) => (list = resolve)));
  const penSync = () => ({ started: ['a'] });
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penSync, penList } as unknown as InjectedBridge;
  localStorage.setItem('kestro_access', 'token');
  // `fetchFiles` reads the new list only while the state is 'ready'.
  changeCard({ state: 'ready', syncing: false, entries: [file(false)] });
  const fetched = fetchFiles();
  await vi.waitFor(() => expect(penList).toHaveBeenCalled());
  expect(card().syncing).toBe(true);
  list({ items: [file(true)] });
  await fetched;
  expect([card().syncing, unsynced(card())]).toEqual([false, []]);
});

test('a transfer whose end the shell never reports has ended soon after its last file was imported, not before', async () => {
  vi.useFakeTimers();
  vi.spyOn(KestroAuth, 'freshAccess').mockResolvedValue('token');
  const idle = () => undefined;
  const file = (synced: boolean) => ({ name: 'a', size: 1, durationMs: 1, synced });
  // This promise never settles, so only the checks in `untilStalled`, every five seconds, can end
  // the transfer.
  const penSync = () => new Promise(() => undefined);
  const penList = () => ({ items: [file(true)] });
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penSync, penList } as unknown as InjectedBridge;
  changeCard({ state: 'ready', syncing: false, entries: [file(false)] });
  void fetchFiles();
  changeCard({ syncingName: 'a' });
  await vi.advanceTimersByTimeAsync(10_000);
  changeCard({ syncingName: '', syncDone: 1 });
  await vi.advanceTimersByTimeAsync(60_000);
  // About eleven checks have passed without progress. The file still counts as unsynced, so the
  // limit is 360 checks, not 4.
  expect(card().syncing).toBe(true);
  changeCard({ entries: [file(true)] });
  await vi.advanceTimersByTimeAsync(30_000);
  // With the file imported, the limit drops to 4 and the next check gives up. The timeout isn't
  // shown, because none of the ordered files is left unsynced.
  expect([card().syncing, card().error, unsynced(card())]).toEqual([false, '', []]);
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('"sync now" leaves the files of the previous user on the card', async () => {
  const ordered: string[][] = [];
  const idle = () => undefined;
  const penSync = (names: string[]) => {
    ordered.push(names);
    return { started: names };
  };
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penList: () => ({}), penSync } as unknown as InjectedBridge;
  localStorage.setItem('kestro_access', 'token');
  const entries = ['of anna', 'of ben'].map((name) => ({ name, size: 1, durationMs: 1, synced: false }));
  signIn('anna');
  settings.setOwner('A');
  changeCard({ paired: { address: 'A' }, syncing: false, entries });
  signIn('ben');
  // The second argument lists the files that stay with the previous user when the card changes
  // hands.
  settings.claimCard('A', ['of anna']);
  await fetchFiles();
  expect(ordered).toEqual([['of ben']]);
});

test('files aren’t fetched when their user has left while the token was being renewed', async () => {
  const idle = () => undefined;
  const penSync = vi.fn(() => ({}));
  window.KestroNative = { penScan: idle, penStatus: () => ({}), penList: () => ({}), penSync } as unknown as InjectedBridge;
  signIn('anna');
  settings.setOwner('A');
  changeCard({ paired: { address: 'A' }, syncing: false, entries: [{ name: 'of anna', size: 1, durationMs: 1, synced: false }] });
  // The user changes inside the renewal, after `fetchFiles` has noted the owner and before it
  // compares the owner again. A change before the call wouldn't reach that comparison's failing
  // case.
  vi.spyOn(KestroAuth, 'freshAccess').mockImplementation(async () => {
    signIn('ben');
    return 'token of ben';
  });
  await fetchFiles();
  expect(penSync).not.toHaveBeenCalled();
});
