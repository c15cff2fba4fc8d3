import './older.css';
import { addOlder, type OlderSurface } from './core/older';

const SUMMARY = '[data-proto-state="summary"]';

// Every older surface, one line each; core/older.ts tells when one comes to life.
const SURFACES: OlderSurface[] = [
  // Recordings
  { id: 'kx-home', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/older/home') },

  // One recording
  { id: 'kx-enrich', place: SUMMARY, where: 'afterbegin', part: () => import('./detail/older/enrich-banner') },
  { id: 'kx-minutes', place: SUMMARY, part: () => import('./detail/older/minutes') },
  { id: 'kx-offline-audio', place: SUMMARY, part: () => import('./detail/older/offline-audio') },
  { id: 'kx-rec-insights', place: SUMMARY, part: () => import('./detail/older/insights') },

  // Assistant
  { id: 'kx-agx', place: '.phone-view[data-proto-state="agent"]', part: () => import('./assistant/older/home') },
];

/** The list itself is fetched only once the page's styles no longer hide older surfaces. */
export function enter(): void {
  SURFACES.splice(0).forEach(addOlder);
}
