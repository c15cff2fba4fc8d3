import { emit, fetchAhead, publish } from '../core';
import { whenAvailable } from '../shell';
import { knowsCards } from './bridge';
import { openDevicePage } from './entry';
import { card, liveText } from './state';

// The code for the recording card is loaded only when the shell supports one.

const BRIDGE_MS = 12_000;
const RETRY_MS = 5000;

interface PublishedCard {
  supported: boolean;
  state(): object;
  liveText(): string;
  isNoteImport(importId: unknown): boolean;
  syncOne(name: string): boolean;
  openLive(): void;
  /** Opens the device page; mode "device" starts no search. */
  open(mode?: string): void;
}

declare global {
  interface Window {
    __kxPen: PublishedCard;
  }
}

export function installCard(): void {
  publish({
    __kxPen: {
      supported: false,
      state: () => structuredClone(card()),
      liveText: () => liveText(),
      isNoteImport: (importId) => card().noteImports[String(importId)] === true,
      syncOne: () => false,
      openLive: () => undefined,
      open: (mode) => openDevicePage({ autoScan: mode !== 'device' }),
    },
  });
  whenAvailable(knowsCards, start, BRIDGE_MS);
}

/** Retries until the code is loaded: without it the user sees no card, and no reason to restart the app. */
async function start(): Promise<void> {
  const part = await fetchAhead(() => import('./start'));
  if (!part) return void setTimeout(start, RETRY_MS);
  part.startCard();
  emit('card-changed');
}
