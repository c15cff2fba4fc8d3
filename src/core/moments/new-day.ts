import { emit } from '../events';

let today = '';
let timer = 0;

/** Emits `new-day` once per day: at midnight, or when the user returns to a page that was asleep then. */
export function watchDays(): void {
  today = new Date().toDateString();
  waitForMidnight();
  document.addEventListener('visibilitychange', () => document.hidden || look());
}

function waitForMidnight(): void {
  clearTimeout(timer);
  timer = window.setTimeout(look, new Date().setHours(24, 0, 0, 0) - Date.now());
}

function look(): void {
  const day = new Date().toDateString();
  waitForMidnight();
  if (day === today) return;
  today = day;
  emit('new-day');
}
