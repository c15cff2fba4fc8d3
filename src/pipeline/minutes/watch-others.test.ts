/*
 * Drives `watchOthers` through hours of fake time and counts the reads it causes: of the list
 * through a replaced `loadList`, of single recordings through a replaced `fetch`. The watcher is
 * installed once, so the tests share its timer, and each puts its own records in place of the last
 * test's. The fake lists emit `records-changed` after a successful read, because that event makes
 * the watcher look at the new records.
 */
import { html, render } from 'lit-html';
import { expect, test, vi } from 'vitest';
import { App, define, emit, isProcessing, recordings, type Recording } from '../../core';
import { arriveAt } from '../../core/places/place';
import { defineView } from '../../core/places/views';
import { watchOthers } from './watch-others';

vi.useFakeTimers();
watchOthers();

test('the list is read again until the recording of another device is finished, ever more rarely for one that is stuck', async () => {
  const created_at = new Date().toISOString();
  let updated_at = created_at;
  let isPending = true;
  let isDown = false;
  let underWay = 0;
  let overlaps = 0;
  const loadList = vi.fn(async () => {
    if (isDown) {
      // Adds the number of reads already under way, so it stays 0 unless a read starts before the
      // last one has ended.
      overlaps += underWay++;
      await new Promise((resolve) => setTimeout(resolve, 45_000));
      underWay--;
      throw new Error('timeout');
    }
    App.records = [{ id: 'of another device', created_at, updated_at, metadata: { asr_pending: isPending } }];
    emit('records-changed', {});
  });
  define({ loadList });
  await loadList();
  const readsIn = async (minutes: number) => {
    loadList.mockClear();
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
    return loadList.mock.calls.length;
  };
  // The pause is a tenth of the time since the last change, kept between 15 s and 300 s: 120 / 15
  // gives 8 reads in the first two minutes, and after 50 minutes the upper limit gives 3600 / 300
  // = 12 an hour.
  expect([await readsIn(2), await readsIn(118), await readsIn(60)]).toEqual([8, expect.closeTo(45, -1), 12]);
  // It is transcribed again.
  updated_at = new Date().toISOString();
  await loadList();
  expect(await readsIn(2)).toBe(8);
  isDown = true;
  // A read fails after 45 s and the pause begins only then, so a cycle takes up to 345 s, which
  // fits 10 times into the last hour.
  expect([await readsIn(118), await readsIn(60), overlaps], 'while reads time out').toEqual([expect.closeTo(35, -1), 10, 0]);
  const opening = setInterval(() => recordings.put({ id: 'opened', created_at }), 10_000);
  expect([await readsIn(60), overlaps], 'while the user opens other recordings').toEqual([11, 0]);
  clearInterval(opening);
  isDown = false;
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  expect(await readsIn(60), 'while the page is hidden').toBe(0);
  hidden.mockRestore();
  isPending = false;
  // The timer ran on while the page was hidden, so one more read comes; it finds the recording
  // finished, and no other is planned.
  expect([await readsIn(60), await readsIn(60)]).toEqual([1, 0]);
});

test('recordings that were read while their minutes were made are read again by themselves, at the pace of the list', async () => {
  const created_at = new Date().toISOString();
  const ids = Array.from({ length: 300 }, (_, index) => `r${index}`);
  let enrichment_status: Recording['enrichment_status'] = 'processing';
  const reads = vi.fn();
  window.fetch = async (input) => {
    reads();
    return Response.json({ ok: true, data: { id: String(input).split('/').at(-1), created_at, enrichment_status, todos: [{ title: '订会议室' }] } });
  };
  // Items of the list tell nothing of these minutes.
  define({
    loadList: async () => {
      App.records = recordings.putList(ids.map((id) => ({ id, created_at })));
      emit('records-changed', {});
    },
  });
  for (const id of ids) recordings.put({ id, created_at, enrichment_status });
  await App.loadList();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads.mock.calls.length).toBeGreaterThan(3);
  // Each list leads to one refresh, and lists are 15 s apart, so a minute brings about five reads
  // and not 300.
  expect(reads.mock.calls.length).toBeLessThan(10);
  enrichment_status = 'none';
  // The watcher refreshes one recording per list, so only a short list is worked off within the
  // next minute.
  ids.length = 2;
  await App.loadList();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(App.records.filter(isProcessing)).toEqual([]);
  reads.mockClear();
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(reads).not.toHaveBeenCalled();
});

test('a recording that was open while its minutes were made is read again after a step back, also if the list can’t be read then', async () => {
  render(html`<section class="phone-view" data-proto-state="summary"></section>`, document.body);
  defineView({ name: 'summary', ofRecording: true });
  const open = { id: 'open', created_at: new Date().toISOString(), enrichment_status: 'processing' as const };
  // It never succeeds, so no list emits `records-changed` here: the next read must be planned by
  // `view-entered`.
  const loadList = vi.fn(() => Promise.reject(new Error('offline')));
  define({ loadList });
  arriveAt({ view: 'summary', of: open.id });
  App.records = [recordings.put(open)];
  emit('records-changed', {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect(loadList).not.toHaveBeenCalled();
  arriveAt({ view: 'rec' });
  emit('view-entered', { view: 'rec', previous: 'summary', returning: true, isOther: true });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(loadList).toHaveBeenCalled();
});
