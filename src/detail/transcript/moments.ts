import { $, App, on } from '../../core';
import { player } from '../player';
import { hasAudio } from '../says/minutes';
import { sentenceAt } from '../says/turns';
import { showTab } from '../shown';
import { endSearch } from './search';

/** Shows what was said at a moment that was found elsewhere, and lets playback begin there. */
export function followMoments(): void {
  on('moment-wanted', ({ id, second }) => {
    const record = App.activeRecord;
    if (record?.id !== id || !record.segments?.length) return;
    endSearch();
    showTab('transcript');
    if (hasAudio(record)) player.seek(record, second);
    const sentence = Math.max(0, sentenceAt(record.segments, second));
    $(`.kx-zdt-scr [data-i="${sentence}"]`)?.scrollIntoView({ block: 'center' });
  });
}
