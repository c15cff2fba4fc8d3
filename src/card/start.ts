import { on } from '../core';
import { onReturn } from '../core/moments/on-return';
import { addTaskRows } from '../library';
import { addToMePage } from '../me';
import { whenUserLeaves } from '../net';
import { tell } from './bridge';
import { recallFiles, readNotes } from './files';
import { imports } from '../imports';
import { watchLink } from './link';
import { cardRows } from './list-rows';
import { live } from './live';
import { installLiveView } from './live-view';
import { cardGroup } from './me-group';
import { showSpokenNotes } from './notes';
import { publishActions } from './published';
import { card, changeCard, isFetching } from './state';
import { newBrake } from './sync-brake';
import { installTopEntry } from './top-entry';

/** The shell can work with a recording card. */
export function startCard(): void {
  publishActions();
  live.install();
  installLiveView();
  installTopEntry();
  addToMePage(cardGroup);
  on('card-changed', addTaskRows(() => cardRows(card())));
  on('card-changed', showSpokenNotes);
  // What is still being fetched would be the next user's. A transfer goes on where it broke.
  whenUserLeaves(() => isFetching(card()) && tell('penDisconnect'));
  // What has become an import has its row there.
  let imported = 0;
  on('imports-changed', () => {
    const before = imported;
    imported = imports.tasks().filter(({ sourceKind }) => sourceKind === 'pen').length;
    if (imported > before) void readNotes();
  });
  // Whoever comes back may have made room for what the phone couldn't take.
  onReturn(() => card().error && changeCard({ brake: newBrake() }));
  // "Connected yesterday" is said in days.
  on('new-day', () => changeCard({}));
  void recallFiles();
  void readNotes();
  watchLink();
}
