import { emit, publish } from '../core';
import { whenAvailable } from '../shell';
import { cardBridge } from './bridge';
import { entryOf, openDevicePage, type CardEntry } from './entry';
import { card, liveText, type CardState } from './state';

export { streamedMs, unsynced, type CardState } from './state';
export type { CardEntry } from './entry';

// The recording card, as the rest of the app sees it. Whatever changes is told by the event 'card-changed'. Nearly
// everything is fetched only where a shell can work with a card.

const BRIDGE_MS = 12_000;

let supported = false;

export const recordingCard = {
  /** Null where the shell knows no recording card. */
  state: (): Readonly<CardState> | null => (supported ? card() : null),
  liveText: () => liveText(),
  /** Spoken with the card's voice key: a note, not a recording. */
  isNote: (importId: unknown) => card().noteImports[String(importId)] === true,
  /** Fetches one recording from the card. */
  fetch: async (name: string) => (await import('./files')).fetchFile(name),
  /** Shows the words of what the card records at this moment. */
  openLive: async () => (await import('./live-view')).openLive(),
  /** Its line on the Me page; null where there is none. */
  entry: (): CardEntry | null => (supported ? entryOf() : null),
};

export interface PublishedCard {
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
      liveText: recordingCard.liveText,
      isNoteImport: recordingCard.isNote,
      syncOne: () => false,
      openLive: () => undefined,
      open: (mode) => openDevicePage({ autoScan: mode !== 'device' }),
    },
  });
  whenAvailable(cardBridge, async () => {
    const { startCard } = await import('./start');
    supported = true;
    startCard();
    emit('card-changed');
  }, BRIDGE_MS);
}
