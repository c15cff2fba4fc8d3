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
    /** Shows the drafted message for a recording in full. */
    __kxZDraft(record?: Recording): Promise<void>;
  }
}

let isInstalled = false;

/** A quick tap opens a recording before `installDetail` has run at the usual time: its operations are installed first. */
export function enter(visit: Visit): void {
  installDetail();
  enterRecord(visit);
}

/** The screen of one recording: minutes, transcript with playback, and questions. */
export function installDetail(): void {
  if (isInstalled) return;
  isInstalled = true;
  installOperations();
  installMindMap();
  installPickup();
  installStopSound();
  publish({ __kxViewLang: viewLanguage, __kxZDraft: fetched(() => import('./legacy/draft').then(({ showDraft }) => showDraft)) });
  followMoments();
  // Registers the loaded code, so that the screen opens without a further import.
  defineView({ name: 'summary', screen: { enter: enterRecord } });
}
