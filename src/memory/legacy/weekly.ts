/*
 * Shows figures, main points and reminders for the last seven days, from three reads that succeed
 * or fail separately. Loading first paints placeholders, then waits for the three reads and paints
 * once more with whatever arrived. A part whose read failed is undefined, which turns into a dash
 * or a failure message and brings up a button that runs the same load again. Nothing is painted
 * after the visit's signal has been aborted.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { fmtMonthDay, icon, openRecord, parseTime, type Recording, type Visit } from '../../core';
import { copyText } from '../../core/device/copy-text';
import { readPage } from '../../core/records/read-page';
import { screenHead } from '../../core/ui/screen-head';
import { isOpenTodo, todoName, todos, type Todo } from '../../core/todos';
import { API, inForm, listOf, read } from '../../net';
import type { Digest } from './cards-data';
import '../../core/ui/desk.css';
import './weekly.css';

const DAY_MS = 86_400_000;
/**
 * Limits both the points and the reminders; the figures above them still count the whole week.
 */
const MOST = 3;

/** Parts that couldn't be read are undefined; the others are shown. */
interface Week {
  records?: Recording[];
  digest?: Digest;
  open?: Todo[];
}

/** The report on the last seven days. */
export function enter({ view, signal }: Visit): void {
  // Six days back plus today makes seven dates: on the 10th the range runs from the 4th to the
  // 10th.
  const sub = `${fmtMonthDay(new Date(Date.now() - 6 * DAY_MS))} – ${fmtMonthDay(new Date())}`;
  // The text is taken from the screen at the moment of the click. Line breaks with the blanks
  // around them shrink to one break, so the template's gaps don't end up in the copy.
  const copy = () => copyText(`【Odalen Halvane · 本周报告 ${sub}】\n${view.innerText.trim().replace(/\s*\n\s*/g, '\n')}`, '报告文本已复制');
  const paint = (week: Week | 'loading') => {
    if (signal.aborted) return;
    render(
      html`<div id="od-weekly-root">
        ${screenHead({
          title: '本周报告',
          sub: `${sub} · 每周五自动生成`,
          back: 'agent',
          actions: html`<button
            type="button"
            class="icon-button"
            data-a="copy"
            aria-label="复制报告"
            title="复制报告"
            ?disabled=${week === 'loading'}
            @click=${copy}
          >
            ${icon('upload')}
          </button>`,
        })}
        ${report(week, load)}
      </div>`,
      view,
    );
  };
  const load = async () => {
    paint('loading');
    // Each read has its own rejection handler. Without it, one failed read would reject the whole
    // Promise.all and the other two parts would be lost.
    const [records, digest, open] = await Promise.all([
      readPage(API.recordsRecent, { signal }).then(({ records }) => records.filter(isOfTheWeek), none),
      read<Digest>(API.aggDigest, { signal }).then((digest) => inForm(digest, { numbers: ['count'] }), none),
      todos.load().then(() => (todos.list ?? []).map(todos.now).filter(isOpenTodo), none),
    ]);
    paint({ records, digest, open });
  };
  void load();
}

const none = () => undefined;

function isOfTheWeek({ created_at }: Recording): boolean {
  // A missing or unreadable time gives undefined or NaN, both falsy, so such a recording is left
  // out of the week.
  const made = parseTime(created_at)?.getTime();
  return Boolean(made) && made! >= Date.now() - 7 * DAY_MS;
}

function report(week: Week | 'loading', retry: () => void): TemplateResult {
  // While loading, the three parts are undefined, so the figures show dashes instead of a
  // misleading 0.
  const { records, digest, open } = week === 'loading' ? {} : week;
  const talks = records?.filter(({ metadata }) => metadata?.source === 'conversation').length ?? 0;
  // Stays undefined if the recordings couldn't be read. Otherwise a recording without the field
  // adds 0: lists of 2, none and 3 give 5.
  const sum = (field: 'decisions' | 'todos') =>
    records?.reduce((total, record) => total + (record[field]?.length ?? 0), 0);
  const figures = [
    ['录音', records && records.length - talks],
    ['对话', records && talks],
    ['决策', sum('decisions')],
    ['待办', sum('todos')],
  ] as const;
  const isWhole = records && digest && open;
  return html`<dl class="card figures">
    ${figures.map(([name, count]) => html`<div><dd>${count ?? '—'}</dd><dt>${name}</dt></div>`)}
  </dl>
    <section class="card week-part"><h2>本周要点</h2>${week === 'loading' ? html`<p>本周要点生成中…</p>` : digest ? points(digest) : failed}</section>
    <section class="card week-part"><h2>下周提醒</h2>${week === 'loading' ? html`<p>加载中…</p>` : open ? reminders(open) : failed}</section>
    ${week === 'loading' || isWhole ? nothing : html`<button type="button" class="button wide" @click=${retry}>重试</button>`}`;
}

const failed = html`<p role="alert">加载失败，请检查网络</p>`;

function points({ patterns, count }: Digest): TemplateResult {
  const shown = listOf(patterns).slice(0, MOST);
  if (shown.length === 0) return html`<p>${count ? `本周共 ${count} 段记录，尚无显著模式` : '本周记录较少，周五会自动汇总'}</p>`;
  // The first evidence recording becomes the link; a pattern without one is plain text.
  return html`<ol>${shown.map(({ text, evidence_record_ids: [source] = [] }, place) => {
    const content = html`<b class="mark">${place + 1}</b><span>${text}</span>`;
    return html`<li>
      ${source
        ? html`<button type="button" data-rec=${source} @click=${() => void openRecord(source)}>${content}${icon('source')}</button>`
        : html`<div>${content}</div>`}
    </li>`;
  })}</ol>`;
}

function reminders(open: Todo[]): TemplateResult {
  if (open.length === 0) return html`<p>暂无待跟进事项</p>`;
  return html`<ul>
    ${open.slice(0, MOST).map(({ title, content, record_title }) => html`<li>
      <div><b class="mark due">!</b><span>${todoName({ title, content })}${record_title ? html`<small>（${record_title}）</small>` : nothing}</span></div>
    </li>`)}
  </ul>`;
}
