import { installRecordActions } from './actions/record-actions';
import { installLayer } from './layer';
import { followMoments } from './transcript/moments';

/** The screen of one recording: its minutes, its words with their sound, and questions about it. */
export function installDetail(): void {
  installRecordActions();
  installLayer();
  followMoments();
}
