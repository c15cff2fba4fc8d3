import { html } from 'lit-html';
import { $ } from '../../core';
import { openPage } from '../../core/ui/page';

/** The library over the whole screen: the same list, which returns to its place afterwards. */
export function openLibrary(): void {
  const list = $('.phone-rec-list')!;
  const place = document.createComment('');
  list.before(place);
  openPage({ title: '录音库', name: 'reclib', onClose: () => place.replaceWith(list) }, html`${list}`);
}
