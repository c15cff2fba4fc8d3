import type { InjectedBridge, PenEntry, PenLedgerItem, PenLink, PenPairing, PenStatus } from '../../src/shell/types';
import { importFromCard, type ImportOrder } from './importer';
import { passOn } from './sound-events';

// Imitates a recording card and the shell's connection to it. The recordings, the ledger and fetched files are stored, and
// outlive the page. `localCard` in the browser's console operates the card.

interface Recording {
  name: string;
  bytes: number;
  kind: 'note' | null;
}

interface Stored {
  paired: PenPairing | null;
  recordings: Recording[];
  ledger: { [name: string]: PenLedgerItem };
  /** The bytes that the shell has of each file. An interrupted transfer continues from there. */
  fetched: { [name: string]: number };
}

const STORAGE_KEY = 'local-shell-card';
const ADDRESS = 'C4:RD:00:00:00:01';
const NAME = 'Halvane-07';
/** 80 bytes for 20 ms. */
const BYTES_PER_SECOND = 4000;
const STEP_MS = 100;

const stored: Stored = {
  paired: null,
  recordings: [],
  ledger: {},
  fetched: {},
  ...(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}') as Partial<Stored>),
};
const save = () => localStorage.setItem(STORAGE_KEY, JSON.stringify(stored));
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** The state of the card and its surroundings. Tests may change it at any time. */
const world = {
  near: true,
  battery: 80,
  bluetooth: true,
  /** The user's answer to the permission prompt, and the time until it. */
  granted: true,
  permissionMs: 0,
  findMs: 800,
  connectMs: 600,
  transferPerSecond: 400_000,
  /** The number of future transfers that lose the connection. */
  breaks: 0,
  /** The number of future transfers that fail while the connection stays. */
  stalls: 0,
  /** The phone's disk has room for the files. */
  hasRoom: true,
};

let link: PenLink = 'idle';
let error = '';
/** Counts searches and connection attempts: an older one must not change the state any more. */
let attempt = 0;
let found = false;
let transfer: Partial<PenStatus> = {};
let streaming: { recording: Recording; cut: boolean } | null = null;
let interrupted: Recording | null = null;
let standby: ImportOrder | null = null;

const reachable = () => world.near && world.battery > 0 && world.bluetooth;

function loseLink(): void {
  if (link !== 'ready') return;
  link = 'disconnected';
  transfer = {};
  if (!streaming || streaming.cut) return;
  streaming.cut = true;
  interrupted = { ...streaming.recording };
}

/** Updates the card's state and streams its sound. */
setInterval(() => {
  if (link === 'ready' && !reachable()) loseLink();
  if (!streaming) return;
  streaming.recording.bytes += (BYTES_PER_SECOND * STEP_MS) / 1000;
  if (link === 'ready' && !streaming.cut) sendSound();
}, STEP_MS);

/** The rate of the shell's decoded sound. */
const RATE = 48_000;

function sendSound(): void {
  const samples = Int16Array.from({ length: (RATE * STEP_MS) / 1000 }, (_, index) => 8000 * Math.sin(index / 17));
  passOn(samples, RATE, 'pen');
}

/** A playable WAV file: a tone of 8-bit samples. */
function soundOf({ bytes }: Recording): Blob {
  const header = new DataView(new ArrayBuffer(44));
  const write = (at: number, text: string) => {
    for (const [index, letter] of [...text].entries()) header.setUint8(at + index, letter.charCodeAt(0));
  };
  write(0, 'RIFF');
  header.setUint32(4, 36 + bytes, true);
  write(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, 1, true);
  header.setUint32(24, BYTES_PER_SECOND, true);
  header.setUint32(28, BYTES_PER_SECOND, true);
  header.setUint16(32, 1, true);
  header.setUint16(34, 8, true);
  write(36, 'data');
  header.setUint32(40, bytes, true);
  const second = Uint8Array.from({ length: BYTES_PER_SECOND }, (_, index) => 128 + 60 * Math.sin(index / 2));
  const seconds = Array.from({ length: Math.floor(bytes / BYTES_PER_SECOND) }, () => second);
  return new Blob([header, ...seconds, second.subarray(0, bytes % BYTES_PER_SECOND)], { type: 'audio/wav' });
}

async function importOne(recording: Recording, order: ImportOrder): Promise<void> {
  const { name, bytes, kind } = recording;
  const import_id = await importFromCard(name, soundOf(recording), bytes / BYTES_PER_SECOND, order);
  stored.ledger[name] = { import_id, pen_kind: kind, size_bytes: bytes, duration_ms: (bytes / BYTES_PER_SECOND) * 1000 };
  save();
}

async function fetchOne(recording: Recording): Promise<void> {
  const { name, bytes } = recording;
  const had = stored.fetched[name] ?? 0;
  const faults = world.breaks + world.stalls;
  const breaksAt = faults > 0 ? had + (bytes - had) / (faults + 1) : Infinity;
  while ((stored.fetched[name] ?? 0) < bytes) {
    await pause(STEP_MS);
    if (!world.hasRoom) throw new Error('write failed: ENOSPC (No space left on device)');
    if (link !== 'ready') throw new Error('连接断开，传输中止');
    stored.fetched[name] = Math.min(bytes, (stored.fetched[name] ?? 0) + Math.ceil((world.transferPerSecond * STEP_MS) / 1000));
    save();
    Object.assign(transfer, { syncingName: name, syncReceived: stored.fetched[name], syncTotal: bytes });
    if (stored.fetched[name]! < breaksAt) continue;
    if (world.breaks > 0) {
      world.breaks -= 1;
      loseLink();
    } else if (world.stalls > 0) {
      world.stalls -= 1;
      throw new Error('传输中断');
    }
  }
}

const entryOf = ({ name, bytes }: Recording): PenEntry => ({
  name, size: bytes, durationMs: (bytes / BYTES_PER_SECOND) * 1000, synced: Boolean(stored.ledger[name]?.import_id),
});

export const penBridge: InjectedBridge = {
  penStatus: () => ({
    state: link,
    error,
    ...transfer,
    realtimeName: streaming && !streaming.cut ? streaming.recording.name : '',
    realtimeReceived: streaming && !streaming.cut ? streaming.recording.bytes : 0,
    interruptedName: interrupted?.name ?? '',
    interruptedBytes: interrupted?.bytes ?? 0,
    skippedRecording: streaming ? 1 : 0,
    devices: found ? [{ address: 'D0:00', name: '', rssi: -88 }, { address: ADDRESS, name: NAME, rssi: -52 }] : [],
    paired: stored.paired,
    supportsBattery: link === 'ready',
    battery: world.battery,
    supportsStorage: link === 'ready',
    storageFree: 27_000_000_000,
    storageTotal: 31_000_000_000,
    supportsFirmwareVersion: link === 'ready',
    firmware: '1.4.2',
  }),
  async penList() {
    if (link !== 'ready') throw new Error('卡片未连接');
    interrupted = null;
    return { items: stored.recordings.map(entryOf), skippedRecording: streaming ? 1 : 0 };
  },
  async penSync(names, ...order) {
    const started: string[] = [];
    const failed: { message: string }[] = [];
    transfer = { syncDone: 0, syncTotalCount: names.length };
    for (const recording of stored.recordings.filter(({ name }) => names.includes(name))) {
      try {
        await fetchOne(recording);
        await importOne(recording, order);
        started.push(recording.name);
        transfer.syncDone = started.length;
      } catch (reason) {
        failed.push({ message: (reason as Error).message });
      }
    }
    transfer = {};
    return { started, failed };
  },
  async penRequestPermission() {
    await pause(world.permissionMs);
    return { granted: world.granted };
  },
  penScan(ms) {
    const mine = (attempt += 1);
    found = false;
    error = world.bluetooth ? '' : '蓝牙未开启';
    link = world.bluetooth ? 'scanning' : 'disconnected';
    setTimeout(() => mine === attempt && (found = reachable()), world.findMs);
    setTimeout(() => mine === attempt && link === 'scanning' && (link = 'disconnected'), ms);
  },
  penStopScan() {
    if (link !== 'scanning') return;
    attempt += 1;
    link = 'disconnected';
  },
  penConnect(address) {
    const mine = (attempt += 1);
    link = 'connecting';
    setTimeout(() => {
      if (mine !== attempt) return;
      const there = reachable() && address === ADDRESS;
      link = there ? 'ready' : 'disconnected';
      error = there ? '' : world.bluetooth ? '找不到卡片' : '蓝牙未开启';
      if (there) stored.paired = { address, name: stored.paired?.name ?? NAME, lastConnectedAt: Date.now() };
      save();
    }, world.connectMs);
  },
  async penDisconnect() {
    attempt += 1;
    await pause(50);
    loseLink();
    link = 'disconnected';
  },
  penForget() {
    stored.paired = null;
    save();
  },
  penRename(name) {
    if (stored.paired) stored.paired.name = name;
    save();
  },
  penLedger() {
    const ofCard = stored.recordings.map(({ name, bytes }) => (
      [name, { size_bytes: bytes, duration_ms: (bytes / BYTES_PER_SECOND) * 1000 }] as const
    ));
    return { items: { ...Object.fromEntries(ofCard), ...stored.ledger } };
  },
  penStandby: (...order) => void (standby = order),
  penOpenBluetoothSettings: () => void (world.bluetooth = true),
};

const newRecording = (kind: Recording['kind'], bytes = 0): Recording =>
  ({ name: `R${Date.now()}-${stored.recordings.length}`, bytes, kind });

const hand = {
  world,
  recordings: () => stored.recordings,
  /** Presses the record key, or with "note" the voice key. */
  press(kind: Recording['kind'] = null): void {
    streaming = { recording: newRecording(kind), cut: link !== 'ready' };
  },
  /** Ends the recording. One that was streamed completely needs no transfer, unless the phone is full. */
  async release(): Promise<void> {
    if (!streaming) return;
    const { recording, cut } = streaming;
    streaming = null;
    stored.recordings.push(recording);
    save();
    if (!cut && world.hasRoom && standby?.[1]) await importOne(recording, standby);
  },
  /** Adds recordings of these lengths to the card, as if made without the phone. */
  holds(...seconds: number[]): void {
    for (const length of seconds) stored.recordings.push(newRecording(null, length * BYTES_PER_SECOND));
    save();
  },
};

declare global {
  interface Window {
    localCard: typeof hand;
  }
}

window.localCard = hand;
