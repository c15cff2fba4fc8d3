import { $ } from '../core';
import type { PagedList } from './paged-list';

// What depends on how far the list is scrolled.

/** Once the list's own head has been scrolled away, the record card above it gives way; on a phone held across, at once. */
export function watchHead(host: HTMLElement): void {
  const isLow = matchMedia('(max-height: 480px)');
  let isAway = false;
  const show = () => host.parentElement!.classList.toggle('kx-rl-away', isAway || isLow.matches);
  isLow.addEventListener('change', show);
  const watch = new IntersectionObserver(
    (seen) => {
      const { isIntersecting, boundingClientRect } = seen.at(-1)!;
      // Behind another screen or a search it has no height: the card stays as it was.
      if (boundingClientRect.height > 0) isAway = !isIntersecting;
      show();
    },
    { root: host },
  );
  watch.observe($('.kx-rl-hd', host)!);
}

let observer: IntersectionObserver | undefined;
/** The list whose end is waited for, and how long it was. */
let watched: { list: PagedList; rows: number } | undefined;

/**
 * Asks for the next page of a list when its end comes near. An end that stays in view is reported again each time. Its
 * mark is found by its place: a search for its name would pass through thousands of rows.
 */
export function watchEnd(host: HTMLElement, list: PagedList | null): void {
  observer ??= new IntersectionObserver((seen) => seen.at(-1)!.isIntersecting && void watched?.list.loadMore(), {
    root: host,
    rootMargin: '600px 0px',
  });
  const end = list && !list.loading && !list.failed && !list.ended ? { list, rows: list.records.length } : undefined;
  // To observe it anew takes longer than to draw the list, and tells nothing while that is as long as before.
  if (end?.list === watched?.list && end?.rows === watched?.rows) return;
  watched = end;
  observer.disconnect();
  if (end) observer.observe($('.kx-rl-ov', host)!.lastElementChild!);
}
