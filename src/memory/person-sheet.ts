import { html, type TemplateResult } from 'lit-html';
import { fmtWhen, iconInText } from '../core';
import { dueDay } from '../core/todos';
import { chips, closeDrill, link, openDrill, rows } from './drill';
import { askAliases } from './merge';
import { readPerson, type Person } from './person';

/**
 * Limits the sections except the timeline, which is passed on in full. The headings count the
 * whole list: 12 promises give a heading with 12 above 8 rows.
 */
const MOST = 8;
const PROMISES: { [status: string]: string } = { pending: '待兑现', overdue: '已逾期', reaffirmed: '重申中' };
/**
 * The level is put in upper case before the lookup, so "l2" reads "重要" and gets the warning look.
 * A missing level counts as L0, and an unlisted one is shown as it is.
 */
const RISKS: { [level: string]: string } = { L0: '自动', L1: '确认', L2: '重要' };

/** A summary of one person, over any screen. */
export const openPersonSheet = (name: string): Promise<void> =>
  openDrill(name, async () => {
    // The reply can bear another name than the one asked for, after a merge elsewhere; title and
    // content use the reply's.
    const person = await readPerson(name);
    return { title: person.name, sub: figures(person), content: content(person) };
  });

/**
 * The promises are mentioned only if there are some.
 */
const figures = ({ meetings, topics, unfulfilled_commitments: promises }: Person) =>
  `${meetings} 次会议 · ${topics.length} 个共同话题${promises.length ? ` · ${promises.length} 个未兑现承诺` : ''}`;

function content({ name, topics, unfulfilled_commitments: promises, assigned_todos: todos, decisions, timeline }: Person): TemplateResult {
  return html`<div class="drill">
    <h3>共同话题</h3>
    ${chips(topics.slice(0, MOST))}
    <h3>未兑现承诺（${promises.length}）</h3>
    ${rows(promises.slice(0, MOST), '暂无未兑现承诺', ({ content, status = '', due, made_at, record_id }) =>
      link(
        record_id,
        content,
        [
          PROMISES[status] ?? '未兑现',
          due && `期限 ${dueDay(due)}`,
          fmtWhen(made_at),
          record_id && html`<span>点开看来源纪要${iconInText('forward')}</span>`,
        ],
        { late: status === 'overdue' },
      ),
    )}
    <h3>分派给 ${name} 的待办（${todos.length}）</h3>
    ${rows(todos.slice(0, MOST), '暂无', ({ title, risk_level = 'L0', at }) => {
      const level = risk_level.toUpperCase();
      return html`<li>
        <span class="t"><span class="chip ${level === 'L2' ? 'warn' : ''}">${RISKS[level] ?? level}</span> ${title}</span>
        <small>${fmtWhen(at)}</small>
      </li>`;
    })}
    <h3>关键决策（最近 ${decisions.length} 条）</h3>
    ${rows(decisions.slice(0, MOST), '暂无', ({ text, record_title, at }) => html`<li>
      <span class="t">${text}</span><small>${[record_title, fmtWhen(at)].filter(Boolean).join(' · ')}</small>
    </li>`)}
    <h3>所有会议时间轴</h3>
    ${rows(timeline, '暂无', ({ id, title, created_at, decisions_count = 0, todos_count = 0 }) =>
      link(id, title || '录音', [fmtWhen(created_at), `决策 ${decisions_count}`, `待办 ${todos_count}`]))}
    <h3>编辑</h3>
    <button
      type="button"
      class="button wide kx-btn-merge"
      data-name=${name}
      @click=${() => askAliases(name, closeDrill)}
    >
      合并别名到「${name}」
    </button>
  </div>`;
}
