import { html, render } from 'lit-html';
import { expect, test, vi } from 'vitest';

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
defineView({ name: 'summary', ofRecording: true });

test('a recording that is opened twice in a row is shown, also if the service sends its id as a number', async () => {
  const opened = openRecord('7');
  void openRecord('7');
  await vi.waitFor(() => expect(activeView()).toBe('summary'));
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
  await vi.waitFor(() => expect(localStorage.getItem('kx_active_cache_v1')).toContain('周四发布。'));
});

test('a recording cached by an earlier version is opened, with the newer title of the list', () => {
  const left = { id: 'old', title: '周会', summary: '照旧。', metadata: null };
  localStorage.setItem('kx_active_cache_v1', JSON.stringify(left));
  localStorage.setItem('kx_last_active_id', 'old');
  App.records = [{ id: 'old', title: '周例会' }];
  expect(App._renderActiveFromCache()).toBe(true);
  expect(App.activeRecord).toEqual({ id: 'old', title: '周例会', summary: '照旧。', metadata: {} });
});
