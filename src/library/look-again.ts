import { $, App } from '../core';
import { browse } from './list-screen';

// The newest recordings are read whenever the user comes to the list. Of the rest, which may be thousands, only what is
// looked at is read again: another device may have renamed or deleted it.

const REST_MS = 250;

export async function lookAgain(): Promise<void> {
  if (browse.records.length <= App.records.length) return;
  const { left, top, width, height } = $('.phone-rec-list')!.getBoundingClientRect();
  const row = document.elementFromPoint(left + width / 2, top + height / 2)?.closest<HTMLElement>('.kx-rl-browse .kx-rl-row');
  // The user may look at others by then.
  if (row && (await browse.readAgain(row.dataset.id!))) void lookAgain();
}

export function lookAgainWhereverScrolled(host: HTMLElement): void {
  let timer = 0;
  const rest = () => {
    clearTimeout(timer);
    timer = window.setTimeout(() => void lookAgain(), REST_MS);
  };
  host.addEventListener('scroll', rest, { passive: true });
}
