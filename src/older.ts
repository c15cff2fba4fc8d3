/*
 * Registers the older surfaces with core/older and keeps the download controls of earlier pages
 * working. Each entry ties a container id to a place in the page and to a function that imports
 * its code, so listing a surface loads nothing yet. The ids are also used by renewOlder calls in
 * older-names.ts, such as 'kx-home' and 'kx-minutes': rename them in both. Nothing happens until
 * enter() is called.
 */
import './older.css';
import { addOlder, type OlderSurface } from './core/older';

/**
 * These three match on the attribute alone, while the places written out further down also ask for
 * .phone-view.
 */
const REC = '[data-proto-state="rec"]';
const TRANSCRIPT = '[data-proto-state="transcript"]';
const SUMMARY = '[data-proto-state="summary"]';

// Every older surface, one line each; core/older/ fetches a part when its container is displayed.
const SURFACES: OlderSurface[] = [
  // Frame
  { id: 'kx-pills', place: '.phone-bottombar', where: 'beforebegin', part: () => import('./core/older/pills') },
  { id: 'kx-askhero', place: REC, where: 'afterbegin', part: () => import('./core/older/ask') },

  // Recordings
  { id: 'dt36-hero', place: REC, where: 'afterbegin', part: () => import('./library/older/hero') },
  { id: 'kx-home', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/older/home') },
  { id: 'kx-short-list', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/older/short-list') },
  { id: 'kx-import-one', place: REC, where: 'afterbegin', part: () => import('./imports/older/import-one') },

  // Recording
  { id: 'kx-qrec', place: '.phone-topbar-actions', where: 'beforebegin', part: () => import('./recording/older/quick-record') },
  { id: 'kx-tx-hero', place: REC, where: 'afterbegin', part: () => import('./recording/older/made-of-it') },
  { id: 'kx-orb-zone', place: TRANSCRIPT, where: 'afterbegin', part: () => import('./recording/older/orb') },
  { id: 'kx-tx-lines', place: TRANSCRIPT, part: () => import('./detail/older/lines') },

  // One recording
  { id: 'kx-enrich', place: SUMMARY, where: 'afterbegin', part: () => import('./detail/older/enrich-banner') },
  { id: 'kx-sum-list', place: SUMMARY, part: () => import('./detail/older/list') },
  { id: 'kx-minutes', place: SUMMARY, part: () => import('./detail/older/minutes') },
  { id: 'kx-offline-audio', place: SUMMARY, part: () => import('./detail/older/offline-audio') },
  { id: 'kx-rec-insights', place: SUMMARY, part: () => import('./detail/older/insights') },

  // Assistant
  { id: 'kx-ag-cross', place: '.phone-view[data-proto-state="agent"]', part: () => import('./assistant/older/dashboard') },
  { id: 'kx-agx', place: '.phone-view[data-proto-state="agent"]', part: () => import('./assistant/older/home') },

  // Memory
  { id: 'kx-mem-ways', place: '.phone-view[data-proto-state="memory"]', where: 'afterbegin', part: () => import('./memory/older/ways') },
  { id: 'kx-mem-portrait', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/older/portrait') },
  { id: 'kx-mem-graph', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/older/memory-graph') },
  { id: 'kx-mem-cards', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/older/cards') },
  { id: 'kx-mem-inline-host', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/older/inline') },

  // Me
  { id: 'kx-zme2', place: '.phone-view[data-proto-state="me"]', part: () => import('./me/older/settings-list') },
  { id: 'kx-zme', place: '.phone-view[data-proto-state="me"]', part: () => import('./me/older/first-list') },
  { id: 'kx-me-body', place: '.phone-view[data-proto-state="me"]', part: () => import('./me/older/panel') },
];

/** The list itself is fetched only once the page's styles no longer hide older surfaces. */
export function enter(): void {
  // splice(0) hands over the entries and leaves the list empty, so a second call adds no surface
  // twice.
  SURFACES.splice(0).forEach(addOlder);
  // One listener on the document also covers controls that are drawn later. Adding the same
  // function again has no effect, so repeated calls don't open the download center twice.
  document.addEventListener('click', followLinks);
}

/** Controls that earlier pages had, wherever they stand now. */
function followLinks(event: Event): void {
  // closest() also finds the control when the click lands on an icon or text inside it.
  const leadsFrom = (selector: string) => (event.target as Element).closest(selector) !== null;
  // Looked up at the time of the click, since the function may be published after this listener
  // was added.
  const open = leadsFrom('#kx-download-btn, [data-kx-dl="ios"], [data-kx-dl="harmony"]') ? window.kxOpenDownloadCenter : undefined;
  // Without a match, or while the download center isn't there, the click keeps its normal effect.
  // preventDefault must therefore stay below this line.
  if (!open) return;
  event.preventDefault();
  void open();
}
