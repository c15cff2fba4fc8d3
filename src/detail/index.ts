import { defineView, publish, type Recording, type Visit } from '../core';
import { fetched } from '../core/legacy';
import { installOperations } from './actions/operations';
import { installPickup } from './export/pickup';
import { viewLanguage } from './language/language-chip';
import { enterRecord } from './record-screen';
import { installStopSound } from './stop-sound';
import { installMindMap } from './summary/mind-map';
import { followMoments } from './transcript/moments';

export { failureText } from './failure-text';
export { openReport } from './actions/more-sheet';
export { templateName } from './content/templates';
export { openTemplateSheet } from './summary/template';

declare global {
  interface Window {
    /** Shows in full what the assistant has drafted for a recording. */
    __kxZDraft(record?: Recording): Promise<void>;
  }
}

let isInstalled = false;

/** A hasty tap opens a recording before the features of later have been fetched; what it can do must be there. */
export function enter(visit: Visit): void {
  installDetail();
  enterRecord(visit);
}

/** The screen of one recording: its minutes, its words with their sound, and questions about it. */
export function installDetail(): void {
  if (isInstalled) return;
  isInstalled = true;
  installOperations();
  installMindMap();
  installPickup();
  installStopSound();
  publish({ __kxViewLang: viewLanguage, __kxZDraft: fetched(() => import('./legacy/draft').then(({ showDraft }) => showDraft)) });
  followMoments();
  // Fetched by now: it is entered without a moment's delay.
  defineView({ name: 'summary', screen: { enter: enterRecord } });
}
