import { activeView, App, isArchivedTranslation, on, type AppEvents, type Recording } from '../../core';
import { player } from '../player';
import { hasAudio } from '../content/minutes';
import { sentenceAt } from '../content/turns';
import { showTab } from '../shown';
import { pointAt } from './follow';
import { endSearch } from './search';
import { drawSentence } from './lazy-blocks';

const showTranscriptTab = (record: Recording) => showTab(isArchivedTranslation(record) ? 'duo' : 'transcript');

/** Shows the sentence at a moment and sets the playback position there, unless the recording is playing. */
export function showMoment(record: Recording, second: number): void {
  const sentence = Math.max(0, sentenceAt(record.segments ?? [], second));
  endSearch();
  if (hasAudio(record) && !player.isPlaying(record)) player.seek(record, second);
  pointAt(record, sentence);
  showTranscriptTab(record);
  const spoken = drawSentence(sentence);
  if (!spoken) return;
  spoken.scrollIntoView({ block: 'center' });
  // Keyboard and screen reader continue from this sentence, not from the heading thousands of sentences above.
  spoken.tabIndex = -1;
  spoken.focus({ preventScroll: true });
}

/** A moment requested by another feature, until its recording is on screen. */
let wanted: AppEvents['moment-wanted'] | undefined;

export function followMoments(): void {
  on('moment-wanted', (moment) => {
    wanted = moment;
    if (activeView() === 'summary') showWantedMoment();
  });
}

export function showWantedMoment(): void {
  const record = App.activeRecord;
  if (!record || record.id !== wanted?.id) return;
  const { second } = wanted;
  wanted = undefined;
  if (second === undefined || !record.segments?.length) showTranscriptTab(record);
  else showMoment(record, second);
}
