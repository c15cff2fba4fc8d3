import { $ } from '../core';
import type { PagedList } from './paged-list';

// Effects of the list's scroll position.

/** Shrinks the record card once the list's heading has been scrolled away, and always on a phone in landscape. */
export function watchHead(host: HTMLElement): void {
  const isLow = matchMedia('(max-height: 480px)');
  let isAway = false;
  const show = () => host.parentElement!.classList.toggle('kx-rl-away', isAway || isLow.matches);
  isLow.addEventListener('change', show);
  const watch = new IntersectionObserver(
    (seen) => {
      const { isIntersecting, boundingClientRect } = seen.at(-1)!;
      // Covered by another screen or a search, the heading has no height: the card stays as it was.
      if (boundingClientRect.height > 0) isAway = !isIntersecting;
      show();
    },
    { root: host },
  );
  watch.observe($('.kx-rl-hd', host)!);
}

let observer: IntersectionObserver | undefined;
/** The observed list and its length. */
let watched: { list: PagedList; rows: number } | undefined;

/**
 * Loads the next page when the end of the list comes near. The end is found by its position, because a selector would pass
 * through thousands of rows.
 */
export function watchEnd(host: HTMLElement, list: PagedList | null): void {
  observer ??= new IntersectionObserver((seen) => seen.at(-1)!.isIntersecting && void watched?.list.loadMore(), {
    root: host,
    rootMargin: '600px 0px',
  });
  const end = list && !list.loading && !list.failed && !list.ended ? { list, rows: list.records.length } : undefined;
  // Observing again is slower than drawing the list, and needed only when its length has changed.
  if (end?.list === watched?.list && end?.rows === watched?.rows) return;
  watched = end;
  observer.disconnect();
  if (end) observer.observe($('.kx-rl-ov', host)!.lastElementChild!);
}
