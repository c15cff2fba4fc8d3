import { emit } from '../events';

let today = '';
let timer = 0;

/** All open pages read new data on `new-day`: each takes a moment of its own. */
const WITHIN_MS = 5 * 60_000;

/** Emits `new-day` once per day: soon after midnight, or when the user returns to a page that was hidden or asleep then. */
export function watchDays(): void {
  today = new Date().toDateString();
  waitForMidnight();
  document.addEventListener('visibilitychange', look);
}

function waitForMidnight(): void {
  clearTimeout(timer);
  timer = window.setTimeout(look, new Date().setHours(24, 0, 0, 0) - Date.now() + Math.random() * WITHIN_MS);
}

function look(): void {
  const day = new Date().toDateString();
  waitForMidnight();
  if (day === today || document.hidden) return;
  today = day;
  emit('new-day');
}
