/*
 * Connects the surfaces of earlier pages to the present one. A table gives each surface the id of
 * its container, a selector for its place and a function that imports its code, so loading this
 * module loads the styles and the table but none of the surfaces' code. `enter` hands the rows to
 * `addLegacy` and starts one click listener on the document, which sends old download links to the
 * download center.
 */
import './legacy.css';
import { addLegacy, type LegacySurface } from './core/legacy';

/**
 * Must stand above the table, which calls it while the module loads. For example, `view('me')`
 * gives `.phone-view[data-proto-state="me"]`.
 */
const view = (name: string) => `.phone-view[data-proto-state="${name}"]`;

// All legacy surfaces. `core/legacy/` fetches one when its container is displayed.
const SURFACES: LegacySurface[] = [
  // Frame
  { id: 'kx-pills', place: '.phone-bottombar', where: 'beforebegin', part: () => import('./core/legacy/pills') },
  { id: 'kx-askhero', place: view('rec'), where: 'afterbegin', part: () => import('./core/legacy/ask') },

  // Recordings
  { id: 'dt36-hero', place: view('rec'), where: 'afterbegin', part: () => import('./library/legacy/hero') },
  { id: 'kx-home', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/legacy/home') },
  { id: 'kx-short-list', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/legacy/short-list') },
  { id: 'kx-import-one', place: view('rec'), where: 'afterbegin', part: () => import('./imports/legacy/import-one') },

  // Recording
  { id: 'kx-qrec', place: '.phone-topbar-actions', where: 'beforebegin', part: () => import('./recording/legacy/quick-record') },
  { id: 'kx-tx-hero', place: view('rec'), where: 'afterbegin', part: () => import('./recording/legacy/processing-card') },
  { id: 'kx-orb-zone', place: view('transcript'), where: 'afterbegin', part: () => import('./recording/legacy/orb') },
  { id: 'kx-tx-lines', place: view('transcript'), part: () => import('./detail/legacy/lines') },

  // One recording
  { id: 'kx-enrich', place: view('summary'), where: 'afterbegin', part: () => import('./detail/legacy/enrich-banner') },
  { id: 'kx-sum-list', place: view('summary'), part: () => import('./detail/legacy/list') },
  { id: 'kx-minutes', place: view('summary'), part: () => import('./detail/legacy/minutes') },
  { id: 'kx-offline-audio', place: view('summary'), part: () => import('./detail/legacy/offline-audio') },
  { id: 'kx-rec-insights', place: view('summary'), part: () => import('./detail/legacy/insights') },

  // Assistant
  { id: 'kx-ag-cross', place: view('agent'), part: () => import('./assistant/legacy/dashboard') },
  { id: 'kx-agx', place: view('agent'), part: () => import('./assistant/legacy/home') },

  // Memory
  { id: 'kx-mem-ways', place: view('memory'), where: 'afterbegin', part: () => import('./memory/legacy/ways') },
  { id: 'kx-mem-portrait', place: view('memory'), part: () => import('./memory/legacy/portrait') },
  { id: 'kx-mem-graph', place: view('memory'), part: () => import('./memory/legacy/memory-graph') },
  { id: 'kx-mem-cards', place: view('memory'), part: () => import('./memory/legacy/cards') },
  { id: 'kx-mem-inline-host', place: view('memory'), part: () => import('./memory/legacy/inline') },

  // Me
  { id: 'kx-zme2', place: view('me'), part: () => import('./me/legacy/settings-list') },
  { id: 'kx-zme', place: view('me'), part: () => import('./me/legacy/first-list') },
  { id: 'kx-me-body', place: view('me'), part: () => import('./me/legacy/panel') },
];

/** Adds the surfaces. This file is fetched only if legacy surfaces are displayed. */
export function enter(): void {
  // `splice(0)` empties the table and returns its former rows, so a second call of `enter` finds
  // nothing to add.
  SURFACES.splice(0).forEach(addLegacy);
  // Listening on the document also covers links that are drawn later. Adding the same function
  // again has no effect, so repeated calls don't handle a click twice.
  document.addEventListener('click', followLinks);
}

/** Handles download links of earlier pages. */
function followLinks(event: Event): void {
  // `closest` starts at the clicked element itself and goes upwards, so a click on an icon or text
  // element within a link counts as well.
  const leadsFrom = (selector: string) => (event.target as Element).closest(selector) !== null;
  // The global is read at the time of the click, so it may be defined after this listener was
  // added.
  const open = leadsFrom('#kx-download-btn, [data-kx-dl="ios"], [data-kx-dl="harmony"]') ? window.kxOpenDownloadCenter : undefined;
  // Reached for clicks elsewhere, and for download links while the global is undefined: the
  // browser then follows the link as usual.
  if (!open) return;
  event.preventDefault();
  void open();
}
