import { html } from 'lit-html';
import { $, on } from '../../core';
import { openPage } from '../../core/ui/page';

/** Shows the same list over the whole screen. It returns to its place afterwards. */
export function openLibrary(): void {
  const list = $('.phone-rec-list')!;
  const place = document.createComment('');
  list.before(place);
  const page = openPage({ title: '录音库', name: 'reclib', onClose: () => place.replaceWith(list) }, html`${list}`);
  // Opening a recording closes the library, and stepping back from it opens the library again.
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
