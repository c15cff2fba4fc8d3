import { toast } from '../core';
import { dataOwner, listOf, loadTokens } from '../net';
import { ask, call, cardBridge, currentToken, importOrder } from './bridge';
import { eachOnce } from '../core/lists/each-once';
import { noteOrder } from '../imports';
import { settings } from './settings';
import { card, changeCard, isAtWork, isFetching, unsynced } from './state';
import { newBrake } from './sync-brake';
import { after, stop } from './timers';
import { track } from './track';

const READ_AGAIN_MS = 10_000;

/** Reads which recordings are on the card; false when that wasn't possible. */
export async function readFiles(): Promise<boolean> {
  if (!cardBridge()) return false;
  stop('files');
  const { paired } = card();
  try {
    const { items, skippedRecording } = (await ask('读取录音列表', 'penList')) ?? {};
    // A card may list a file twice.
    const entries = eachOnce(listOf(items), ({ name }) => name);
    // The user has let go of the card meanwhile.
    if (card().manualDisconnect || (paired && !card().paired)) return false;
    const address = card().paired?.address;
    const waiting = unsynced({ entries }).map(({ name }) => name);
    const skipped = Number(skippedRecording) || 0;
    if (settings.isOthers(address) && dataOwner() && !isAtWork({ ...card(), skippedRecording: skipped })) settings.takeOver(address, waiting);
    const others = settings.othersAmong(address, waiting);
    changeCard({ entries, others, filesRead: true, skippedRecording: skipped, state: 'ready', connecting: '' });
    track('list', { total: entries.length, pending: unsynced(card()).length, skipped: card().skippedRecording });
    return true;
  } catch (error) {
    changeCard({ error: messageOf(error) });
    // Without the list nothing would be fetched for as long as the link holds.
    after(READ_AGAIN_MS, 'files', () => card().state === 'ready' && void readFiles());
    return false;
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error ?? ''));

/** The system's own words for a full disk tell nobody what to do. */
const whyFailed = (message = '') => (/ENOSPC|no space|空间不足/i.test(message) ? '手机空间不足 · 清理后自动继续' : message || '部分录音同步失败');

const LOOK_MS = 5000;
/** Half an hour. */
const STANDSTILL_LOOKS = 360;
/** Not every shell says that a transfer has ended with its link. */
const CUT_LOOKS = 4;

/** Has the shell fetch recordings from the card and import them: these, or all that wait. */
export async function fetchFiles(chosen?: string[]): Promise<void> {
  if (!cardBridge() || card().syncing) return;
  if (!loadTokens().access) return changeCard({ error: '请先登录后同步', brake: newBrake() });
  const names = chosen ?? unsynced(card()).map(({ name }) => name);
  if (names.length === 0) return;
  // Whoever asks for a recording has taken it over, and the card with it.
  const others = card().others.filter((name) => !names.includes(name));
  if (others.length < card().others.length || settings.isOthers(card().paired?.address)) settings.takeOver(card().paired?.address, others);
  changeCard({ others, syncing: true, paneCovered: true, syncTotalCount: names.length, syncDone: 0, error: '', ignoreStaleError: true });
  track('sync_start', { count: names.length });
  try {
    const { started = [], failed = [] } = (await whileItMoves(async () => {
      const token = await currentToken();
      noteOrder('card', names);
      return call('penSync', names, ...importOrder(token));
    })) ?? {};
    changeCard({ syncing: false, syncingName: '', ...(failed.length > 0 && { error: whyFailed(failed[0]!.message) }) });
    track('sync_done', { started: started.length, failed: failed.length });
    void readFiles();
  } catch (error) {
    changeCard({ syncing: false, syncingName: '', error: whyFailed(messageOf(error)) });
  }
}

/** A night's recordings take longer than any fixed time: only a transfer that stands still is given up. */
function whileItMoves<Result>(transfer: () => Promise<Result>): Promise<Result> {
  const standstill = new Promise<never>((_, reject) => {
    let seen = progress();
    let looks = 0;
    let wasCut = false;
    const look = () => {
      const now = progress();
      looks = now === seen ? looks + 1 : 0;
      seen = now;
      wasCut ||= card().state !== 'ready';
      if (looks >= (wasCut ? CUT_LOOKS : STANDSTILL_LOOKS)) reject(new Error('同步超时'));
      else after(LOOK_MS, 'sync', look);
    };
    after(LOOK_MS, 'sync', look);
  });
  return Promise.race([transfer(), standstill]).finally(() => stop('sync'));
}

function progress(): string {
  const { syncingName, syncReceived, syncDone } = card();
  return [syncingName, syncReceived, syncDone].join();
}

/** True when the transfer of that one file has begun. */
export function fetchFile(name: string): boolean {
  if (isFetching(card()) || !unsynced(card()).some((entry) => entry.name === name)) return false;
  // The list, where it was asked for, has no place for the reason.
  void fetchFiles([name]).then(() => card().error && toast(card().error));
  return true;
}

const readLedger = async () => (await ask('读取账本', 'penLedger', ''))?.items ?? {};

/** What waits on the card is known before the card is there. */
export async function recallFiles(): Promise<void> {
  const items = await readLedger().catch(() => ({}));
  const entries = Object.entries(items)
    .filter(([, { import_id }]) => !import_id)
    .map(([name, { size_bytes, duration_ms }]) => ({ name, size: Number(size_bytes) || 0, durationMs: Number(duration_ms) || 0, synced: false }));
  if (entries.length === 0 || card().entries.length > 0) return;
  changeCard({ entries });
  tellOthers();
}

/** Whose the waiting files are: to be told anew once the card is known. */
export function tellOthers(): void {
  changeCard({ others: settings.othersAmong(card().paired?.address, unsynced(card()).map(({ name }) => name)) });
}

/** Learns which imports were spoken with the voice key, and how far a transfer has got. */
export async function readNotes(): Promise<void> {
  changeCard({ notesReadAt: Date.now() });
  try {
    const ledger = await readLedger();
    // The list is read again only after the last of them, which may take a night.
    if (isFetching(card())) changeCard({ entries: card().entries.map((entry) => ({ ...entry, synced: entry.synced || Boolean(ledger[entry.name]?.import_id) })) });
    const notes = Object.values(ledger).filter(({ pen_kind, import_id }) => pen_kind === 'note' && import_id);
    const noteImports = Object.fromEntries(notes.map(({ import_id }) => [import_id!, true as const]));
    // The same ones again are no change, for the list.
    if (Object.keys(noteImports).join() !== Object.keys(card().noteImports).join()) changeCard({ noteImports });
  } catch {
    // what is known stays: better an ordinary row than a wrong one
  }
}
