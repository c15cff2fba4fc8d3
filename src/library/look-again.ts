import { $, App, on } from '../core';
import { browse } from './list-screen';
import { readAgain } from './read-again';

// The newest recordings are read whenever the user comes to the list. Of the rest, which may be thousands, only what is
// looked at is read again: another device may have renamed or deleted it.

const REST_MS = 250;

async function lookAgain(): Promise<void> {
  if (browse.records.length <= App.records.length) return;
  const { left, top, width, height } = $('.phone-rec-list')!.getBoundingClientRect();
  const row = document.elementFromPoint(left + width / 2, top + height / 2)?.closest<HTMLElement>('.kx-rl-browse .kx-rl-row');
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
