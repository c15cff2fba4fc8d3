import { $, App, on, type Recording } from '../../core';
import { player } from '../player';
import { hasAudio } from '../says/minutes';
import { sentenceAt } from '../says/turns';
import { showTab } from '../shown';
import { endSearch } from './search';

/** Shows what was said at a moment, and lets playback begin there; a sound that is being heard goes on. */
export function showWords(record: Recording, second: number): void {
  const { segments = [] } = record;
  endSearch();
  showTab('transcript');
  if (hasAudio(record) && !player.isPlaying(record)) player.seek(record, second);
  const sentence = Math.max(0, sentenceAt(segments, second));
  $(`.kx-zdt-scr [data-i="${sentence}"]`)?.scrollIntoView({ block: 'center' });
}

/** Shows a moment that was found elsewhere. */
export function followMoments(): void {
  on('moment-wanted', ({ id, second }) => {
    const record = App.activeRecord;
    if (record?.id !== id) return;
    if (second === undefined || !record.segments?.length) showTab('transcript');
    else showWords(record, second);
  });
}
