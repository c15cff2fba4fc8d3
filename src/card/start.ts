import { on } from '../core';
import { addTaskRows } from '../library';
import { addToMePage } from '../me';
import { whenUserLeaves } from '../net';
import { injected } from '../shell';
import { restoreFiles, readLedger } from './files';
import { imports } from '../imports';
import { watchLink } from './link';
import { cardRows } from './list-rows';
import { live } from './live';
import { installLiveView } from './live-view';
import { cardGroup } from './me-group';
import { publishActions } from './published';
import { card, changeCard, isFetching } from './state';
import { newBrake } from './sync-brake';
import { installTopEntry } from './top-entry';

/** Starts the features for recording cards, once the shell has proved to support them. */
export function startCard(): void {
  publishActions();
  live.install();
  installLiveView();
  installTopEntry();
  addToMePage(cardGroup);
  on('card-changed', addTaskRows(() => cardRows(card())));
  // Ends a running transfer, which would be imported for the next user. It can be resumed later.
  whenUserLeaves(() => isFetching(card()) && injected.tell('penDisconnect'));
  // A new import of the card may be a voice note, or the end of a transfer.
  let imported = 0;
  on('imports-changed', () => {
    const before = imported;
    imported = imports.tasks().filter(({ sourceKind }) => sourceKind === 'pen').length;
    if (imported > before) void readLedger();
  });
  // The user may have freed space on a full phone: try the transfers again. The network's return is no reason for that.
  document.addEventListener('visibilitychange', () => document.hidden || (card().error && changeCard({ brake: newBrake() })));
  // Texts such as "connected yesterday" change at midnight.
  on('new-day', () => changeCard({}));
  void restoreFiles();
  void readLedger();
  watchLink();
}
