import { emit, fetchAhead, publish } from '../core';
import { whenAvailable } from '../shell';
import { cardBridge } from './bridge';
import { openDevicePage } from './entry';
import { card, liveText } from './state';

// Nearly everything is fetched only where a shell can work with a recording card.

const BRIDGE_MS = 12_000;
const AGAIN_MS = 5000;

let supported = false;

interface PublishedCard {
  supported: boolean;
  state(): object;
  liveText(): string;
  isNoteImport(importId: unknown): boolean;
  syncOne(name: string): boolean;
  openLive(): void;
  /** Mode "device" searches for nothing. */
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
      get supported() {
        return supported;
      },
      state: () => structuredClone(card()),
      liveText: () => liveText(),
      isNoteImport: (importId) => card().noteImports[String(importId)] === true,
      syncOne: () => false,
      openLive: () => undefined,
      open: (mode) => openDevicePage({ autoScan: mode !== 'device' }),
    },
  });
  whenAvailable(cardBridge, start, BRIDGE_MS);
}

/** On a bad line it is fetched until it comes: nobody starts the app anew for a card that they can't see. */
async function start(): Promise<void> {
  const part = await fetchAhead(() => import('./start'));
  if (!part) return void setTimeout(start, AGAIN_MS);
  supported = true;
  part.startCard();
  emit('card-changed');
}
