import { emit } from '../core';
import type { PenDevice, PenEntry, PenLink, PenPairing } from '../shell';
import { newBrake, type Brake } from './sync-brake';

declare module '../core/events' {
  interface AppEvents {
    /** Anything about the recording card. */
    'card-changed': void;
  }
}

/** A sentence as it was said and as it was translated; either may still be missing. */
interface SubtitlePair {
  src: string;
  trg: string;
}

export interface CardState {
  state: PenLink;
  error: string;
  /** Errors of the shell from before the user's last search are old news. */
  ignoreStaleError: boolean;
  btOff: boolean;

  /** Null: no card was ever paired, or it was forgotten. */
  paired: PenPairing | null;
  /** What the card says of itself; null for what it can't tell. */
  battery: number | null;
  storage: { free: number; total: number } | null;
  firmware: string | null;
  serialNumber: string | null;

  /** The user's search for a card; "" while there is none. */
  scanPhase: '' | 'searching' | 'hinting' | 'paused';
  /** The search was asked for, but the shell hasn't begun it: the user may still be asked for permission. */
  scanStarting: boolean;
  devices: PenDevice[];
  /** Cards of earlier searches stay hidden after one was forgotten. */
  suppressDevices: boolean;
  /** Addresses of the card that the user has chosen, and of one that couldn't be reached. */
  connecting: string;
  connectFailed: string;
  justConnected: boolean;
  showGuide: boolean;

  reconnecting: boolean;
  reconnectStep: number;
  reconnectGaveUp: boolean;
  /** The link that was up when the app was last closed has been looked for. */
  bootReconnectTried: boolean;
  /** The user has disconnected; the card isn't called back. */
  manualDisconnect: boolean;

  entries: PenEntry[];
  /** Waiting files of somebody else who has used the card in this app: they go to nobody else unasked. */
  others: string[];
  /** The card has told its files since it was connected. */
  filesRead: boolean;
  /** Recordings that the card still makes; they aren't among its files yet. */
  skippedRecording: number;
  syncing: boolean;
  syncingName: string;
  syncReceived: number;
  syncTotal: number;
  syncDone: number;
  syncTotalCount: number;
  /** The user wants no more files during this connection. */
  syncSuppressed: boolean;
  brake: Brake;
  refreshState: '' | 'doing' | 'done';
  /** Imports that were spoken with the voice key, by their id. */
  noteImports: { [importId: string]: true };
  notesReadAt: number;

  realtimeName: string;
  realtimeReceived: number;
  interruptedName: string;
  interruptedBytes: number;
  /** The phone records itself: the words of the card's stream are left to its minutes. */
  liveSuppressed: boolean;
  liveFinal: string;
  livePartial: string;
  liveErr: string;
  transPairs: SubtitlePair[];
  transPartial: string;
  transErr: string;

  devicePane: '' | 'keys' | 'storage' | 'trans';
  /** A transfer that has begun since lies over the pane until it ends, or until the user opens one again. */
  paneCovered: boolean;
}

export const NO_LIVE_TEXT = { liveFinal: '', livePartial: '', liveErr: '', transPairs: [], transPartial: '', transErr: '' } satisfies Partial<CardState>;

export const initialState = (): CardState => ({
  state: 'idle', error: '', ignoreStaleError: false, btOff: false,
  paired: null, battery: null, storage: null, firmware: null, serialNumber: null,
  scanPhase: '', scanStarting: false, devices: [], suppressDevices: false, connecting: '', connectFailed: '', justConnected: false, showGuide: false,
  reconnecting: false, reconnectStep: 0, reconnectGaveUp: false, bootReconnectTried: false, manualDisconnect: false,
  entries: [], others: [], filesRead: false, skippedRecording: 0, syncing: false, syncingName: '', syncReceived: 0, syncTotal: 0, syncDone: 0, syncTotalCount: 0,
  syncSuppressed: false, brake: newBrake(), refreshState: '', noteImports: {}, notesReadAt: 0,
  realtimeName: '', realtimeReceived: 0, interruptedName: '', interruptedBytes: 0, liveSuppressed: false, ...NO_LIVE_TEXT,
  devicePane: '', paneCovered: false,
});

let state = initialState();
let announced = false;

export const card = (): Readonly<CardState> => state;

/** The one way in which it changes. Changes of one moment are announced together. */
export function changeCard(change: Partial<CardState>): void {
  state = { ...state, ...change };
  if (announced) return;
  announced = true;
  queueMicrotask(() => {
    announced = false;
    emit('card-changed');
    document.dispatchEvent(new CustomEvent('kx:pen-change'));
  });
}

export const unsynced = ({ entries }: Pick<CardState, 'entries'>) => entries.filter(({ synced }) => !synced);
/** What may be fetched by itself. */
export const ownUnsynced = (card: Pick<CardState, 'entries' | 'others'>) => unsynced(card).filter(({ name }) => !card.others.includes(name));
/** Also true for what was asked for before the page was started anew: the shell goes on with it. */
export const isFetching = ({ syncing, syncingName }: Pick<CardState, 'syncing' | 'syncingName'>) => syncing || syncingName !== '';
/** What it records or gives at this moment is for whoever had it before. */
export const isAtWork = (card: CardState) => card.skippedRecording > 0 || card.realtimeName !== '' || isFetching(card);
export const liveText = ({ liveFinal, livePartial }: CardState = state) => liveFinal + livePartial;

/** The card streams 80 bytes for every 20 ms of sound. */
export const streamedMs = (bytes: number) => Math.floor(bytes / 80) * 20;
