import { $, $$, App, on } from '../core';
import { browse } from './list-screen';
import { readAgain } from './read-again';

// The newest recordings are read whenever the user comes to the list. Of the rest, which may be thousands, only what is
// looked at is read again: another device may have renamed or deleted it.

const REST_MS = 250;

/** The row in the middle of the screen; none while the list is behind something else. */
function rowInSight(): HTMLElement | undefined {
  const host = $('.phone-rec-list')!;
  if ($('.kx-rl-browse', host)!.offsetHeight === 0) return undefined;
  const { top, height } = host.getBoundingClientRect();
  const rows = $$('.kx-rl-browse .kx-rl-row', host);
  let [above, below] = [0, rows.length];
  while (below - above > 1) {
    const between = (above + below) >> 1;
    if (rows[between]!.getBoundingClientRect().top <= top + height / 2) above = between;
    else below = between;
  }
  return rows[above];
}

async function lookAgain(): Promise<void> {
  if (browse.records.length <= App.records.length) return;
  const row = rowInSight();
  // The user may look at others by then.
  if (row && (await readAgain(browse, row.dataset.id!))) void lookAgain();
}

function noteNewest(): void {
  browse.told = new Set(App.records.map(({ id }) => id));
  void lookAgain();
}

export function watchOldRows(): void {
  let timer = 0;
  const rest = () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => void lookAgain(), REST_MS);
  };
  $('.phone-rec-list')!.addEventListener('scroll', rest, { passive: true });
  on('records-changed', ({ id }) => id || noteNewest());
  noteNewest();
}
