import { defineView, publish } from '../core';
import { installRecordActions } from './actions/record-actions';
import { installPickup } from './export/pickup';
import { viewLanguage } from './language/language-chip';
import { enter } from './layer';
import { installMindMap } from './summary/mind-map';
import { followMoments } from './transcript/moments';

export { enter };
export { openReport } from './actions/more-sheet';
export { templateName } from './says/templates';
export { openTemplateSheet } from './summary/template';

/** The screen of one recording: its minutes, its words with their sound, and questions about it. */
export function installDetail(): void {
  installRecordActions();
  installMindMap();
  installPickup();
  publish({ __kxViewLang: viewLanguage });
  followMoments();
  // Fetched by now: it is entered without a moment's delay.
  defineView({ name: 'summary', screen: { enter } });
}
