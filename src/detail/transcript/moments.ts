import { $, activeView, App, on, type AppEvents, type Recording } from '../../core';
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

/** A moment that was found elsewhere, until its recording is on screen. */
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
  if (second === undefined || !record.segments?.length) showTab('transcript');
  else showWords(record, second);
}
