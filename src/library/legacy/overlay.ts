import { html } from 'lit-html';
import { $, on } from '../../core';
import { openPage } from '../../core/ui/page';

/** The library over the whole screen: the same list, which returns to its place afterwards. */
export function openLibrary(): void {
  const list = $('.phone-rec-list')!;
  const place = document.createComment('');
  list.before(place);
  const page = openPage({ title: '录音库', name: 'reclib', onClose: () => place.replaceWith(list) }, html`${list}`);
  // A recording that was opened from here isn't covered, and leads back here.
  on('view-entered', ({ view }) => {
    if (view === 'rec') return;
    page.close();
    const off = on('view-entered', (next) => {
      if (next.view === view) return;
      off();
      if (next.view === 'rec' && next.returning) openLibrary();
    });
  }, page.signal);
}
