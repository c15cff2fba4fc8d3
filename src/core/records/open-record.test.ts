import { html, render } from 'lit-html';
import { expect, test, vi } from 'vitest';

const answers: ((id: string) => void)[] = [];
window.fetch = () => new Promise((resolve) => answers.push((id) => resolve(Response.json({ ok: true, data: { id } }))));
render(
  html`<header class="phone-topbar"><h1 class="title"></h1><p class="sub"></p></header>
    <div class="phone-screen-content">
      <section class="phone-view active" data-proto-state="rec"></section>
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

test('a record asked for twice opens, whichever answer comes first', async () => {
  const opened = openRecord('a');
  void openRecord('a');
  await vi.waitFor(() => expect(activeView()).toBe('summary'));
  for (const answer of answers) {
    answer('a');
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  expect(await opened).toBe(true);
  expect([App.activeRecord?.id, activeView()]).toEqual(['a', 'summary']);
});

test('what was corrected in the open recording is there at the next start', async () => {
  App.activeRecord = { id: 'a', transcript: '周五发布。' };
  recordings.amend('a', () => ({ transcript: '周四发布。' }));
  await vi.waitFor(() => expect(localStorage.getItem('kx_active_cache_v1')).toContain('周四发布。'));
});

test('one that was left by an earlier page, as the service wrote it, is taken up again', () => {
  const left = { id: 'old', title: '周会', summary: '照旧。', metadata: null };
  localStorage.setItem('kx_active_cache_v1', JSON.stringify(left));
  localStorage.setItem('kx_last_active_id', 'old');
  App.records = [{ id: 'old', title: '周例会' }];
  expect(App._renderActiveFromCache()).toBe(true);
  expect(App.activeRecord).toEqual({ id: 'old', title: '周例会', summary: '照旧。', metadata: {} });
});
