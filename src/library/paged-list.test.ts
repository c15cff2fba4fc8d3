/*
 * Checks PagedList and mergeHead against a fake service held in a plain array. The merge cases
 * compare short strings of ids, whose numbers also give the recordings' times. The paging cases
 * stub `fetch`, load pages through `loadMore`, change the service's array between requests, and
 * compare the resulting list with it. The store `recordings` is shared by the paging tests, so it
 * is emptied after each one.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { recordings, type Recording } from '../core';
import { mergeHead, PagedList } from './paged-list';
import { refreshAround } from './refresh-around';

const DAY = Date.UTC(2026, 0, 20);
/** "7" is a recording from minute 7; "p7" is a pinned one. */
const record = (id: string, metadata?: Recording['metadata']): Recording => ({
  id,
  created_at: DAY + Number(id.replace('p', '')) * 60_000,
  metadata: id.startsWith('p') ? { pinned: true, ...metadata } : metadata,
});
/**
 * An empty string gives an empty list, because the empty part is filtered out.
 */
const list = (ids: string) => ids.split(' ').filter(Boolean).map((id) => record(id));
const ids = (records: Recording[]) => records.map(({ id }) => id).join(' ');

describe('a newer head of the list', () => {
  // Each case holds a name, the held ids, the newer head, whether that head is complete, and the
  // result. In the third, 8 is newer than the head's last record 7 but missing there, so it counts
  // as deleted; 6 is older and stays.
  test.each([
    ['changes nothing when nothing is new', '9 8 7 6 5', '9 8 7', false, '9 8 7 6 5'],
    ['keeps what newer ones pushed out', '9 8 7 6', '11 10 9', false, '11 10 9 8 7 6'],
    ['drops what was deleted among its own', '9 8 7 6', '9 7', false, '9 7 6'],
    ['drops the rest when it is complete', '9 8 7 6', '9 8', true, '9 8'],
    ['starts anew when others may lie between', '5 4 3', '30 29 28', false, '30 29 28'],
    ['starts anew when only a pinned one is common', 'p1 5 4 3', 'p1 30 29', false, 'p1 30 29'],
    ['puts what is no longer pinned back', 'p6 9 8 7 5', '9 8', false, '9 8 7 p6 5'],
    ['leaves one that is no longer pinned to a page that wasn’t read yet', 'p6 9 8 7', '9 8', false, '9 8 7'],
    ['looks past pinned ones for its end', '9 8 7 6 5', 'p1 9 8', false, 'p1 9 8 7 6 5'],
  ])('%s', (_, held, head, complete, expected) => {
    // Pinned cases depend on the oldest held record that isn't pinned: with 5 held, p6 returns
    // between 7 and 5; with 7 as the oldest, p6 is dropped and left to a later page.
    expect(ids(mergeHead(list(held), list(head), complete))).toBe(expected);
  });
});

describe('paging', () => {
  afterEach(() => {
    vi.unstubAllGlobals();
    recordings.forgetAll();
  });

  /** A service with these recordings, newest first. "fails" refuses one request. */
  function serve(...held: (Recording | 'fails')[]) {
    const asked: number[] = [];
    vi.stubGlobal('fetch', async (address: string) => {
      const offset = Number(new URL(address, location.href).searchParams.get('offset'));
      asked.push(offset);
      // A marker takes up an index like a recording. It fails the first request whose page reaches
      // it or starts behind it, then disappears, so two markers in a row fail two requests.
      const failure = held.indexOf('fails');
      if (failure >= 0 && failure < offset + 20) {
        held.splice(failure, 1);
        throw new TypeError('network');
      }
      return Response.json({ ok: true, data: { records: held.slice(offset, offset + 20) } });
    });
    // `held` is the array that the stub reads, so changes to it show up in the next reply.
    return { asked, held };
  }
  const from = (newest: number, count: number, metadata?: Recording['metadata']) =>
    Array.from({ length: count }, (_, index) => record(String(newest - index), metadata));
  // The limit of 20 turns lets a list that never ends fail its assertion instead of hanging the
  // test.
  const readAll = async (pages: PagedList) => {
    for (let turn = 0; turn < 20 && !pages.ended; turn++) await pages.loadMore();
  };

  test('goes on behind a page of archives, tries a failed page again, and ends with a short one', async () => {
    const { asked } = serve(...from(1100, 20, { source: 'conversation' }), 'fails', 'fails', ...from(1080, 21));
    const pages = new PagedList(() => undefined);
    await pages.loadMore();
    // The end is judged by the size of the service's page: 20 archives fill it, although none is
    // shown.
    expect([pages.records.length, pages.ended]).toEqual([0, false]);
    await pages.loadMore();
    expect(pages.failed).toBe(true);
    await readAll(pages);
    expect([pages.records.length, pages.ended, pages.failed]).toEqual([21, true, false]);
    // Each page begins with the last record of the previous one. A failed read is repeated once.
    expect(asked).toEqual([0, 19, 19, 19, 38]);
  });

  test.each<[string, (held: (Recording | 'fails')[], pages: PagedList) => unknown, boolean?]>([
    ['deleted elsewhere', (held) => held.splice(25, 3)],
    ['deleted elsewhere, without a refresh', (held) => held.splice(25, 3), true],
    ['deleted elsewhere, without a refresh, so many that the next page is behind the end', (held) => held.splice(20, 38), true],
    ['deleted here', (held) => recordings.hide((held.splice(25, 1)[0] as Recording).id, true)],
    ['made in the meantime', (held) => held.unshift(...from(2005, 3))],
    ['made elsewhere, more than had been read', async (held, pages) => {
      held.unshift(...from(2070, 70));
      await pages.loadMore();
    }],
    ['made elsewhere, more than a page of them, before one made here', (held, pages) => {
      held.unshift(...from(2030, 25));
      pages.addNew(held[0] as Recording);
    }],
  ])('no recording is missing behind some that were %s', async (_, happens, isUnheard) => {
    // Pages overlap by one record, so three of them load 20 + 19 + 19 = 58 of the 95 recordings
    // before the change happens.
    const service = serve(...from(2000, 95));
    const pages = new PagedList(() => undefined);
    await pages.loadMore();
    await pages.loadMore();
    await pages.loadMore();
    await happens(service.held, pages);
    // The unheard cases skip this, so paging itself must notice the shift and step back until a
    // page contains a known record.
    if (!isUnheard) pages.refreshHead(service.held.slice(0, 20) as Recording[], false);
    await readAll(pages);
    const shown = new Set(pages.records.map(({ id }) => id));
    // Only missing recordings count here: ones deleted from the service may still be held.
    expect((service.held as Recording[]).filter(({ id }) => !shown.has(id))).toEqual([]);
    expect(shown.size).toBe(pages.records.length);
  });

  test('changes from other devices appear once the user scrolls to that part of a long list', async () => {
    const { asked, held } = serve(...from(7000, 30, { source: 'conversation' }), ...from(6970, 95));
    const pages = new PagedList(() => undefined);
    await readAll(pages);
    // Behind 30 archives, index 79 is the 50th shown recording, so `row` stands at place 50 of the
    // list.
    const [before, row, after] = held.splice(79, 3) as Recording[];
    held[79] = { ...(held[79] as Recording), title: '改名' };
    // Paging marked everything as recently read.
    pages.recentlyRead.clear();
    // Emptied in place, because the stub keeps adding to this same array.
    asked.length = 0;
    await refreshAround(pages, row!.id);
    await refreshAround(pages, row!.id);
    await refreshAround(pages, pages.records[50]!.id);
    // 47 is three before place 50; 77 adds the 30 archives. The two later calls request nothing.
    expect(asked).toEqual([47, 77]);
    const left = ids(pages.records);
    expect([before, row, after].filter((record) => left.includes(record!.id))).toEqual([]);
    expect(pages.records).toHaveLength(92);
    expect(pages.records[49]!.title).toBe('改名');
  });

  test('a page that never comes can be requested again after half a minute', async () => {
    vi.useFakeTimers();
    // Fake timers leave the browser's own one as it is.
    const limit = vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
      const late = new AbortController();
      setTimeout(() => late.abort(), ms);
      return late.signal;
    });
    // This request settles only when its signal aborts, which the time limit does after 30
    // seconds.
    vi.stubGlobal('fetch', (_: string, { signal }: RequestInit) =>
      new Promise((_, reject) => signal?.addEventListener('abort', reject)));
    const pages = new PagedList(() => undefined);
    void pages.loadMore();
    await vi.advanceTimersByTimeAsync(31_000);
    // Restored by hand, since `afterEach` resets only the globals and the recordings.
    vi.useRealTimers();
    limit.mockRestore();
    expect(pages.failed).toBe(true);
  });

  test('a failed page doesn’t matter once the list has been refreshed', async () => {
    serve('fails');
    const pages = new PagedList(() => undefined);
    const loaded = pages.loadMore();
    // An empty head is accepted only because it is complete. It raises `moves` while the page is
    // under way, so `loadMore` disregards how that request turns out.
    pages.refreshHead([], true);
    await loaded;
    expect([pages.ended, pages.failed]).toEqual([true, false]);
  });

  test('results found without a network stay in place when the service’s are added', async () => {
    serve(...from(1040, 25));
    const results = new PagedList(() => undefined, '预算');
    results.showLocal(list('1030 7'));
    // `showLocal` marks the list as ended, and `loadMore` would return at once.
    results.ended = false;
    await readAll(results);
    expect(ids(results.records)).toBe(`1030 7 ${ids(from(1040, 25)).replace('1030 ', '')}`);
  });

  test('an invalid entry doesn’t end the list', async () => {
    const { held } = serve(...from(5000, 45));
    held[30] = null as unknown as Recording;
    const pages = new PagedList(() => undefined);
    // The second page has 20 entries, one of them invalid. Counting only the 19 valid ones would
    // end the list there.
    await readAll(pages);
    expect([pages.ended, pages.records.length]).toEqual([true, 44]);
  });

  test('two recordings of the same time that swap places between pages cause no endless requests', async () => {
    const { held } = serve(...from(4000, 45));
    const [one, other] = held.slice(19, 21);
    held.slice = (start = 0, end) => {
      const all = [...held];
      // Only later pages see the swap: the second begins with the unknown `other`, followed by the
      // known `one`. A known record anywhere in the page is enough to go on.
      if (start > 0) all.splice(19, 2, other!, one!);
      return all.slice(start, end);
    };
    const pages = new PagedList(() => undefined);
    await readAll(pages);
    expect([pages.ended, pages.records.length]).toEqual([true, 45]);
  });

  test('a new recording is added at once, an older one with its page', async () => {
    serve(...from(3000, 40));
    const pages = new PagedList(() => undefined);
    await pages.loadMore();
    pages.addNew(record('3001'));
    // The loaded page ends at 2981. Adding 2970 now would put it ahead of unloaded recordings, so
    // it is refused.
    pages.addNew(record('2970'));
    expect(pages.records.map(({ id }) => id)).toEqual(['3001', ...from(3000, 20).map(({ id }) => id)]);
  });
});
