/*
 * Runs the store of the open recording against a page drawn by hand and a stubbed `fetch`, from
 * navigation to the copy in `localStorage`. The page and the first stub are set up before the
 * dynamic imports, because static ones would be evaluated ahead of them. The tests share one
 * `App`, one storage and the last assigned `fetch`, so each uses a recording id of its own.
 */
import { html, render } from 'lit-html';
import { expect, test, vi } from 'vitest';
import { userLeaves } from '../../net/user-change';

/**
 * Holds each request open until its entry is called, so a test decides when a reply arrives.
 */
const answers: ((id: number) => void)[] = [];
window.fetch = () => new Promise((resolve) => answers.push((id) => resolve(Response.json({ ok: true, data: { id } }))));
render(
  html`<header class="phone-topbar"><h1 class="title"></h1><p class="sub"></p></header>
    <div class="phone-screen-content">
      <section class="phone-view active" data-proto-state="rec"><div class="phone-rec-list"></div></section>
      <section class="phone-view" data-proto-state="summary"></section>
    </div>`,
  document.body,
);
const { App } = await import('../app');
const { activeView } = await import('../places/navigation');
const { installRecordsStore, openRecord, recordings } = await import('.');
const { defineView } = await import('../places/views');
installRecordsStore();
// `ofRecording` makes entering the view open its subject; without it, `openRecord` would navigate
// but read nothing.
defineView({ name: 'summary', ofRecording: true });

test('a recording that is opened twice in a row is shown, also if the service sends its id as a number', async () => {
  const opened = openRecord('7');
  void openRecord('7');
  await vi.waitFor(() => expect(activeView()).toBe('summary'));
  // The loop also reaches requests that are added while it waits.
  for (const answer of answers) {
    answer(7);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  expect(await opened).toBe(true);
  expect([App.activeRecord?.id, activeView()]).toEqual(['7', 'summary']);
});

test('a correction of the open recording is cached for the next start', async () => {
  App.activeRecord = { id: 'a', transcript: '周五发布。' };
  recordings.amend('a', () => ({ transcript: '周四发布。' }));
  // Storing waits 300 ms after the last change, hence the polling.
  await vi.waitFor(() => expect(localStorage.getItem('kx_active_cache_v1')).toContain('周四发布。'));
});

test('at each return, the open recording is read again; it is stored again only if it has changed', async () => {
  const whole = { id: 'b', title: '周会', summary: '照旧。', transcript: '周五发布。', enrichment_status: 'done', metadata: {} };
  // Has neither transcript nor status, which merging must keep from the full read.
  const listed = () => ({ id: 'b', title: whole.title, summary: whole.summary, transcript_preview: '周五' });
  window.fetch = async () => Response.json({ ok: true, data: whole });
  recordings.putList([listed()]);
  await openRecord('b');
  const cached = () => localStorage.getItem('kx_active_cache_v1');
  await vi.waitFor(() => expect(cached()).toContain('周会'));
  // The spy still writes, so `cached` keeps seeing real contents.
  const store = vi.spyOn(Storage.prototype, 'setItem');
  const storedAfterReturn = async () => {
    store.mockClear();
    const before = recordings.readAt('b');
    dispatchEvent(new Event('online'));
    await vi.waitFor(() => expect(recordings.readAt('b')).not.toBe(before));
    // The list is read again too. Its items have other fields.
    recordings.putList([listed()]);
    // Longer than the 300 ms delay before storing; with a shorter wait, a count of 0 would prove
    // nothing.
    await new Promise((resolve) => setTimeout(resolve, 400));
    return store.mock.calls.filter(([key]) => key === 'kx_active_cache_v1').length;
  };
  expect(await storedAfterReturn()).toBe(0);
  whole.title = '周例会';
  expect(await storedAfterReturn()).toBe(1);
  expect(cached()).toContain('周例会');
  // Another id here makes `makeOpen` forget what was stored, so even an unchanged recording is
  // written again.
  localStorage.setItem('kx_last_active_id', 'opened in another tab');
  expect(await storedAfterReturn()).toBe(1);
  store.mockRestore();
  // Signing out has removed it. The same user signs in again.
  userLeaves();
  expect(cached()).toBeNull();
  recordings.putList([listed()]);
  await openRecord('b');
  await vi.waitFor(() => expect(cached()).toContain('周例会'));
});

test('when a list brings new minutes of the open recording, their decisions and todos replace the old ones', async () => {
  recordings.put({ id: 'c', summary: '旧', decisions: ['旧'], todos: [{ title: '旧' }], transcript: '全文' });
  App.activeId = 'c';
  // The full reply lacks both fields. `withListItem` alone would keep the old ones.
  window.fetch = async () => Response.json({ ok: true, data: { id: 'c', summary: '新', transcript: '全文' } });
  // Lists may leave out both, and lack those that don't exist.
  recordings.putList([{ id: 'c', summary: '新' }]);
  await vi.waitFor(() => expect([App.activeRecord!.decisions, App.activeRecord!.todos]).toEqual([undefined, undefined]));
});

test('a recording cached by an earlier version is opened, with the newer title of the list', () => {
  const left = { id: 'old', title: '周会', summary: '照旧。', metadata: null };
  localStorage.setItem('kx_active_cache_v1', JSON.stringify(left));
  // The cached recording opens only if its id equals this one.
  localStorage.setItem('kx_last_active_id', 'old');
  App.records = [{ id: 'old', title: '周例会' }];
  expect(App._renderActiveFromCache()).toBe(true);
  // The title comes from the list, the summary from the cache, and null metadata has become an
  // empty object.
  expect(App.activeRecord).toEqual({ id: 'old', title: '周例会', summary: '照旧。', metadata: {} });
});
