import { addOlder, type OlderSurface } from './core/older';

// Every older surface, one line each; core/older.ts tells when one comes to life.
const SURFACES: OlderSurface[] = [
  // Recordings
  { id: 'kx-home', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/older/home') },

  // Assistant
  { id: 'kx-agx', place: '.phone-view[data-proto-state="agent"]', part: () => import('./assistant/older/home') },
];

/** The list itself is fetched only once the page's styles no longer hide older surfaces. */
export function enter(): void {
  SURFACES.splice(0).forEach(addOlder);
}
