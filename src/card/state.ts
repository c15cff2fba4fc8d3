import { emit } from '../core';
import type { PenDevice, PenEntry, PenLink, PenPairing } from '../shell';
import { settings } from './settings';
import { newBrake, type Brake } from './sync-brake';

declare module '../core/events' {
  interface AppEvents {
    /** The state or a setting of the recording card has changed. */
    'card-changed': void;
  }
}

/** A sentence and its translation; either may still be missing. */
interface SubtitlePair {
  src: string;
  trg: string;
}

export interface CardState {
  state: PenLink;
  error: string;
  /** The shell still reports an error from before the user's last search. */
  ignoreStaleError: boolean;
  btOff: boolean;

  /** Null when no card was paired, or when it was forgotten. */
  paired: PenPairing | null;
  /** Values reported by the card; null for those that it doesn't support. */
  battery: number | null;
  storage: { free: number; total: number } | null;
  firmware: string | null;
  serialNumber: string | null;

  /** The phase of the user's search; "" for none. */
  scanPhase: '' | 'searching' | 'hinting' | 'paused';
  devices: PenDevice[];
  /**
   * The shell still reports an earlier search: the card was forgotten, or the shell hasn't begun the requested search, perhaps
   * because the permission dialog is open.
   */
  suppressDevices: boolean;
  /** The address of the card that is being connected, and of the one whose connection has failed. */
  connecting: string;
  connectFailed: string;
  justConnected: boolean;
  showGuide: boolean;

  reconnecting: boolean;
  reconnectStep: number;
  reconnectGaveUp: boolean;
  /** The connection of the last session has been tried. */
  bootReconnectTried: boolean;
  /** The user has disconnected: the connection isn't restored automatically. */
  manualDisconnect: boolean;

  entries: PenEntry[];
  /** The list of files was read since the card was connected, and since the last transfer. */
  filesRead: boolean;
  /** The number of running recordings, which aren't in the list of files yet. */
  skippedRecording: number;
  syncing: boolean;
  syncingName: string;
  syncReceived: number;
  syncTotal: number;
  syncDone: number;
  syncTotalCount: number;
  /** The user has stopped the transfers for this connection. */
  syncSuppressed: boolean;
  brake: Brake;
  refreshState: '' | 'doing' | 'done';
  /** The import ids of voice notes. */
  noteImports: { [importId: string]: true };
  notesReadAt: number;

  realtimeName: string;
  realtimeReceived: number;
  /** The streams that have ended, and that the shell may still be importing. */
  importing: string[];
  interruptedName: string;
  interruptedBytes: number;
  /** No captions for this stream, for the phone has made a recording of its own. */
  liveSuppressed: boolean;
  liveFinal: string;
  livePartial: string;
  liveErr: string;
  transPairs: SubtitlePair[];
  transPartial: string;
  transErr: string;

  devicePane: '' | 'keys' | 'storage' | 'trans';
  /** A running transfer is shown in place of the pane, until it ends or the user opens a pane again. */
  paneCovered: boolean;
}

export const NO_LIVE_TEXT = {
  liveFinal: '',
  livePartial: '',
  liveErr: '',
  transPairs: [],
  transPartial: '',
  transErr: '',
} satisfies Partial<CardState>;

export const initialState = (): CardState => ({
  state: 'idle', error: '', ignoreStaleError: false, btOff: false,
  paired: null, battery: null, storage: null, firmware: null, serialNumber: null,
  scanPhase: '', devices: [], suppressDevices: false,
  connecting: '', connectFailed: '', justConnected: false, showGuide: false,
  reconnecting: false, reconnectStep: 0, reconnectGaveUp: false, bootReconnectTried: false, manualDisconnect: false,
  entries: [], filesRead: false, skippedRecording: 0,
  syncing: false, syncingName: '', syncReceived: 0, syncTotal: 0, syncDone: 0, syncTotalCount: 0,
  syncSuppressed: false, brake: newBrake(), refreshState: '', noteImports: {}, notesReadAt: 0,
  realtimeName: '', realtimeReceived: 0, importing: [], interruptedName: '', interruptedBytes: 0, liveSuppressed: false, ...NO_LIVE_TEXT,
  devicePane: '', paneCovered: false,
});

let state = initialState();
let willAnnounce = false;

export const card = (): Readonly<CardState> => state;

/** Changes the state. All changes of one turn are announced together. */
export function changeCard(change: Partial<CardState>): void {
  state = { ...state, ...change };
  if (willAnnounce) return;
  willAnnounce = true;
  queueMicrotask(() => {
    willAnnounce = false;
    emit('card-changed');
    document.dispatchEvent(new CustomEvent('kx:pen-change'));
  });
}

export const unsynced = ({ entries }: Pick<CardState, 'entries'>) => entries.filter(({ synced }) => !synced);
/** Waiting files of other users: they are never fetched automatically. */
export const othersFiles = (card: Pick<CardState, 'entries' | 'paired'>) =>
  settings.filesOfOthers(card.paired?.address, unsynced(card).map(({ name }) => name));
/** The waiting files of the present user. */
export function ownUnsynced(card: Pick<CardState, 'entries' | 'paired'>): PenEntry[] {
  const others = othersFiles(card);
  return unsynced(card).filter(({ name }) => !others.includes(name));
}
/** The files to fetch automatically: none that the shell may be importing, or it would arrive twice. */
export const toFetch = (card: Pick<CardState, 'entries' | 'paired' | 'importing'>) =>
  ownUnsynced(card).filter(({ name }) => !card.importing.includes(name));
/** True for a transfer of this page, or of an earlier one, which the shell continues. */
export const isFetching = ({ syncing, syncingName }: Pick<CardState, 'syncing' | 'syncingName'>) => syncing || syncingName !== '';
/** The progress of the file that is being fetched. */
export const syncPercent = ({ syncReceived, syncTotal }: CardState) =>
  syncTotal > 0 ? Math.min(100, Math.round((syncReceived * 100) / syncTotal)) : 0;
/** The card is recording or transferring, perhaps for its last user. */
export const isAtWork = (card: CardState) => card.skippedRecording > 0 || card.realtimeName !== '' || isFetching(card);
export const liveText = ({ liveFinal, livePartial }: CardState = state) => liveFinal + livePartial;

/** The length of streamed sound: 80 bytes for 20 ms. */
export const streamedMs = (bytes: number) => Math.floor(bytes / 80) * 20;
