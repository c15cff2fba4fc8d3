import './legacy.css';
import { addLegacy, type LegacySurface } from './core/legacy';

const REC = '[data-proto-state="rec"]';
const TRANSCRIPT = '[data-proto-state="transcript"]';
const SUMMARY = '[data-proto-state="summary"]';

// All legacy surfaces. `core/legacy/` fetches one when its container is displayed.
const SURFACES: LegacySurface[] = [
  // Frame
  { id: 'kx-pills', place: '.phone-bottombar', where: 'beforebegin', part: () => import('./core/legacy/pills') },
  { id: 'kx-askhero', place: REC, where: 'afterbegin', part: () => import('./core/legacy/ask') },

  // Recordings
  { id: 'dt36-hero', place: REC, where: 'afterbegin', part: () => import('./library/legacy/hero') },
  { id: 'kx-home', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/legacy/home') },
  { id: 'kx-short-list', place: '.phone-rec-list', where: 'beforebegin', part: () => import('./library/legacy/short-list') },
  { id: 'kx-import-one', place: REC, where: 'afterbegin', part: () => import('./imports/legacy/import-one') },

  // Recording
  { id: 'kx-qrec', place: '.phone-topbar-actions', where: 'beforebegin', part: () => import('./recording/legacy/quick-record') },
  { id: 'kx-tx-hero', place: REC, where: 'afterbegin', part: () => import('./recording/legacy/processing-card') },
  { id: 'kx-orb-zone', place: TRANSCRIPT, where: 'afterbegin', part: () => import('./recording/legacy/orb') },
  { id: 'kx-tx-lines', place: TRANSCRIPT, part: () => import('./detail/legacy/lines') },

  // One recording
  { id: 'kx-enrich', place: SUMMARY, where: 'afterbegin', part: () => import('./detail/legacy/enrich-banner') },
  { id: 'kx-sum-list', place: SUMMARY, part: () => import('./detail/legacy/list') },
  { id: 'kx-minutes', place: SUMMARY, part: () => import('./detail/legacy/minutes') },
  { id: 'kx-offline-audio', place: SUMMARY, part: () => import('./detail/legacy/offline-audio') },
  { id: 'kx-rec-insights', place: SUMMARY, part: () => import('./detail/legacy/insights') },

  // Assistant
  { id: 'kx-ag-cross', place: '.phone-view[data-proto-state="agent"]', part: () => import('./assistant/legacy/dashboard') },
  { id: 'kx-agx', place: '.phone-view[data-proto-state="agent"]', part: () => import('./assistant/legacy/home') },

  // Memory
  { id: 'kx-mem-ways', place: '.phone-view[data-proto-state="memory"]', where: 'afterbegin', part: () => import('./memory/legacy/ways') },
  { id: 'kx-mem-portrait', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/legacy/portrait') },
  { id: 'kx-mem-graph', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/legacy/memory-graph') },
  { id: 'kx-mem-cards', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/legacy/cards') },
  { id: 'kx-mem-inline-host', place: '.phone-view[data-proto-state="memory"]', part: () => import('./memory/legacy/inline') },

  // Me
  { id: 'kx-zme2', place: '.phone-view[data-proto-state="me"]', part: () => import('./me/legacy/settings-list') },
  { id: 'kx-zme', place: '.phone-view[data-proto-state="me"]', part: () => import('./me/legacy/first-list') },
  { id: 'kx-me-body', place: '.phone-view[data-proto-state="me"]', part: () => import('./me/legacy/panel') },
];

/** Adds the surfaces. This file is fetched only if legacy surfaces are displayed. */
export function enter(): void {
  SURFACES.splice(0).forEach(addLegacy);
  document.addEventListener('click', followLinks);
}

/** Handles download links of earlier pages. */
function followLinks(event: Event): void {
  const leadsFrom = (selector: string) => (event.target as Element).closest(selector) !== null;
  const open = leadsFrom('#kx-download-btn, [data-kx-dl="ios"], [data-kx-dl="harmony"]') ? window.kxOpenDownloadCenter : undefined;
  if (!open) return;
  event.preventDefault();
  void open();
}
