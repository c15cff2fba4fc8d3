import { afterEach, describe, expect, test, vi } from 'vitest';
import type { Recording } from '../core';
import { appendPage, mergeHead, PagedList } from './paged-list';

const DAY = Date.UTC(2026, 0, 20);
/** "7" is a recording of the seventh minute; "p7" is a pinned one. */
const record = (id: string, metadata?: Recording['metadata']): Recording => ({
  id,
  created_at: DAY + Number(id.replace('p', '')) * 60_000,
  metadata: id.startsWith('p') ? { pinned: true, ...metadata } : metadata,
});
const list = (ids: string) => ids.split(' ').filter(Boolean).map((id) => record(id));
const ids = (records: Recording[]) => records.map(({ id }) => id).join(' ');

test('a page adds what is new, without archived translations', () => {
  const page = [...list('3 2 2'), record('1', { source: 'listen' })];
  expect(ids(appendPage(list('4 3'), page))).toBe('4 3 2');
});

describe('a newer head of the list', () => {
  test.each([
    ['changes nothing when nothing is new', '9 8 7 6 5', '9 8 7', false, '9 8 7 6 5'],
    ['keeps what newer ones pushed out', '9 8 7 6', '11 10 9', false, '11 10 9 8 7 6'],
    ['drops what was deleted among its own', '9 8 7 6', '9 7', false, '9 7 6'],
    ['drops the rest when it is complete', '9 8 7 6', '9 8', true, '9 8'],
    ['starts anew when others may lie between', '5 4 3', '30 29 28', false, '30 29 28'],
    ['looks past pinned ones for its end', '9 8 7 6 5', 'p1 9 8', false, 'p1 9 8 7 6 5'],
  ])('%s', (_, held, head, complete, expected) => {
    expect(ids(mergeHead(list(held), list(head), complete))).toBe(expected);
  });

  test('a finished record does not go back to work, a failed one does', () => {
    const pending = { asr_pending: true };
    const merged = mergeHead([record('2'), record('1', { asr_failed: true })], [record('2', pending), record('1', pending)], false);
    expect(merged.map(({ metadata }) => metadata?.asr_pending ?? false)).toEqual([false, true]);
  });
});

describe('paging', () => {
  afterEach(() => vi.unstubAllGlobals());

  function serve(...pages: (Recording[] | 'fails')[]) {
    const asked: string[] = [];
    vi.stubGlobal('fetch', async (address: string) => {
      asked.push(new URL(address, location.href).searchParams.get('offset')!);
      const page = pages.shift()!;
      if (page === 'fails') throw new TypeError('network');
      return Response.json({ ok: true, data: { records: page } });
    });
    return asked;
  }
  const twenty = (from: number, metadata?: Recording['metadata']) => Array.from({ length: 20 }, (_, index) => record(String(from - index), metadata));

  test('goes on behind a page of archives, tries a failed page again, and ends with a short one', async () => {
    const asked = serve(twenty(100, { source: 'conversation' }), 'fails', twenty(80), list('60'));
    const pages = new PagedList(() => undefined);
    await pages.loadMore();
    expect([pages.records.length, pages.ended]).toEqual([0, false]);
    await pages.loadMore();
    expect(pages.failed).toBe(true);
    await pages.loadMore();
    await pages.loadMore();
    await pages.loadMore();
    expect([pages.records.length, pages.ended, pages.failed]).toEqual([21, true, false]);
    expect(asked).toEqual(['0', '20', '20', '40']);
  });

  test('a page asked for before the list moved is dropped, and paging goes on', async () => {
    const asked = serve(list('5 4'), list('6'));
    const pages = new PagedList(() => undefined);
    pages.refreshHead(list('9 8 7'), false);
    const stale = pages.loadMore();
    pages.remove('8');
    await stale;
    expect([ids(pages.records), pages.loading, pages.ended]).toEqual(['9 7', false, false]);
    await pages.loadMore();
    expect([ids(pages.records), asked.join()]).toEqual(['9 7 6', '3,2']);
  });
});
