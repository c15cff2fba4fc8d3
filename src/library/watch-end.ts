import { $ } from '../core';
import type { PagedList } from './paged-list';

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
