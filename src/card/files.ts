import { toast } from '../core';
import { dataOwner, listOf, loadTokens } from '../net';
import { injected, type PenEntry } from '../shell';
import { ask, currentToken, importArguments, knowsCards } from './bridge';
import { eachOnce } from '../core/lists/each-once';
import { noteOrder } from '../imports';
import { isOwn, recordingOwner } from '../pipeline';
import { showSpokenNotes } from './notes';
import { settings } from './settings';
import { card, changeCard, isAtWork, isFetching, othersFiles, ownUnsynced, unsynced } from './state';
import { newBrake } from './sync-brake';
import { after, stop } from './timers';
import { track } from './track';

const RETRY_MS = 10_000;

/** Reads the list of the card's files; false when that fails. */
export async function readFiles(): Promise<boolean> {
  if (!knowsCards()) return false;
  stop('files');
  const { paired } = card();
  try {
    const { items, skippedRecording } = (await ask('读取录音列表', 'penList')) ?? {};
    // A card may list a file twice.
    const entries = eachOnce(listOf(items, { texts: ['name'], numbers: ['size', 'durationMs'] }), ({ name }) => name);
    // The user has disconnected or forgotten the card during the call.
    if (card().manualDisconnect || (paired && !card().paired)) return false;
    const address = card().paired?.address;
    const waiting = unsynced({ entries }).map(({ name }) => name);
    changeCard({ entries, filesRead: true, skippedRecording: Number(skippedRecording) || 0, state: 'ready', connecting: '' });
    if (settings.belongsToOther(address) && dataOwner() && !isAtWork(card())) settings.claimCard(address, waiting);
    track('list', { total: entries.length, pending: waiting.length, skipped: card().skippedRecording });
    return true;
  } catch (error) {
    changeCard({ error: messageOf(error) });
    // Without the list, nothing would be fetched until the next connection.
    after(RETRY_MS, 'files', () => card().state === 'ready' && void readFiles());
    return false;
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error ?? ''));

/** The message of a failed transfer, with a helpful one for a full disk. */
const failureText = (message = '') =>
  /ENOSPC|no space|空间不足/i.test(message) ? '手机空间不足 · 清理后自动继续' : message || '部分录音同步失败';

const CHECK_MS = 5000;
/** A transfer without progress is given up after half an hour. */
const MAX_STALLED_CHECKS = 360;
/** With all files imported, or a lost connection, it is given up sooner: not every shell reports the end of the transfer. */
const MAX_CHECKS_AT_END = 4;

/**
 * Makes the shell fetch files from the card and import them: the chosen ones, or all waiting ones of the user. If there are
 * none, the user takes over those of other users.
 */
export async function fetchFiles(chosen?: string[]): Promise<void> {
  if (!knowsCards() || card().syncing) return;
  if (!loadTokens().access) return changeCard({ error: '请先登录后同步', brake: newBrake() });
  const own = ownUnsynced(card());
  const names = chosen ?? (own.length > 0 ? own : unsynced(card())).map(({ name }) => name);
  if (names.length === 0) return;
  // By fetching a file of another user, the present one takes it over, and the card with it.
  const others = othersFiles(card());
  const left = others.filter((name) => !names.includes(name));
  const { address } = card().paired ?? {};
  if (left.length < others.length || settings.belongsToOther(address)) settings.claimCard(address, left);
  changeCard({ syncing: true, syncTotalCount: names.length, syncDone: 0, filesRead: false });
  changeCard({ paneCovered: true, error: '', ignoreStaleError: true });
  track('sync_start', { count: names.length });
  let error = '';
  try {
    const { started = [], failed = [] } = (await untilStalled(names, async () => {
      const owner = recordingOwner();
      const token = await currentToken();
      // Another user may have signed in since: the files would be uploaded to their account.
      if (!isOwn(owner)) return undefined;
      noteOrder('card', names);
      return injected.ask('penSync', names, ...importArguments(token));
    })) ?? {};
    if (failed.length > 0) error = failureText(failed[0]!.message);
    track('sync_done', { started: started.length, failed: failed.length });
  } catch (failure) {
    error = failureText(messageOf(failure));
  }
  // The transfer ends with a new list: by the old one, the same files would be offered and fetched again.
  if (card().state === 'ready') await readFiles();
  changeCard({ syncing: false, syncingName: '', ...(error && isIncomplete(names) && { error }) });
}

const isIncomplete = (names: string[]) => unsynced(card()).some(({ name }) => names.includes(name));

/** Rejects when the transfer makes no progress. A fixed time limit would end long ones: a night's recordings take hours. */
function untilStalled<Result>(names: string[], transfer: () => Promise<Result>): Promise<Result> {
  const stalled = new Promise<never>((_, reject) => {
    let lastProgress = progress();
    let stalledChecks = 0;
    let wasDisconnected = false;
    const check = () => {
      const now = progress();
      stalledChecks = now === lastProgress ? stalledChecks + 1 : 0;
      lastProgress = now;
      wasDisconnected ||= card().state !== 'ready';
      // The shell may still be importing a file that it has fetched: another transfer would import it twice.
      const isAtEnd = wasDisconnected || !isIncomplete(names);
      if (stalledChecks >= (isAtEnd ? MAX_CHECKS_AT_END : MAX_STALLED_CHECKS)) reject(new Error('同步超时'));
      else after(CHECK_MS, 'sync', check);
    };
    after(CHECK_MS, 'sync', check);
  });
  return Promise.race([transfer(), stalled]).finally(() => stop('sync'));
}

function progress(): string {
  const { syncingName, syncReceived, syncDone } = card();
  return [syncingName, syncReceived, syncDone].join();
}

/** Fetches one file. True when its transfer has begun. */
export function fetchFile(name: string): boolean {
  if (isFetching(card()) || !unsynced(card()).some((entry) => entry.name === name)) return false;
  // The row in the list has no room for the error.
  void fetchFiles([name]).then(() => card().error && toast(card().error));
  return true;
}

const ledgerItems = async () => (await ask('读取账本', 'penLedger', ''))?.items ?? {};

/** Lists the waiting files from the shell's ledger, before the card is connected. */
export async function restoreFiles(): Promise<void> {
  const items = await ledgerItems().catch(() => ({}));
  const waiting = Object.entries(items).filter(([, { import_id }]) => !import_id);
  const entries = waiting.map(([name, { size_bytes, duration_ms }]) => (
    { name, size: Number(size_bytes) || 0, durationMs: Number(duration_ms) || 0, synced: false }
  ));
  if (card().entries.length === 0) changeCard({ entries });
}

/** Reads which imports are voice notes, and which files the shell has imported. */
export async function readLedger(): Promise<void> {
  changeCard({ notesReadAt: Date.now() });
  try {
    const ledger = await ledgerItems();
    const isImported = ({ name }: PenEntry) => Boolean(ledger[name]?.import_id);
    // The list of files is read again only after the whole transfer, which may take a night.
    if (unsynced(card()).some(isImported)) {
      changeCard({ entries: card().entries.map((entry) => ({ ...entry, synced: entry.synced || isImported(entry) })) });
    }
    const notes = Object.values(ledger).filter(({ pen_kind, import_id }) => pen_kind === 'note' && import_id);
    const noteImports = Object.fromEntries(notes.map(({ import_id }) => [import_id!, true as const]));
    // Without a change, the list needn't be redrawn.
    if (Object.keys(noteImports).join() === Object.keys(card().noteImports).join()) return;
    changeCard({ noteImports });
    showSpokenNotes();
  } catch {
    // A failure leaves the known notes as they are.
  }
}
