import { html, type TemplateResult } from 'lit-html';
import { $, App, icon, on, openRecord, recordings, timeOf, type IconName, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { riskOf } from '../../core/legacy/risk';
import { todoName, todos, type Todo } from '../../core/todos';
import { briefing } from '../briefing';
import '../../core/ui/desk.css';
import '../workspace/workspace.css';
import { launchMultiRuns } from './all-roles';
import { dispatchCrossAct, type CrossAct } from './cross-actions';
import './dashboard.css';
import { glance, importantBanner, readLists, type Lists } from './glance';
import { levelOf, levels } from './levels';
import { outcomeCards } from './outcomes';
import { rolePane } from './role-pane';

const MOST_TODOS = 8;

/** The role whose run is shown. Kept until the page is reloaded. */
let role = 'pm';

/** The todos of all recordings, and actions of the assistant on all of them or on the open one. */
export function enter(visit: Visit): void {
  // Starts without keys, which the sections further down show as still loading, not as empty.
  let lists: Lists = {};
  const choose = (chosen: string) => {
    // Must be set before drawing, because the template reads this variable when it is built.
    role = chosen;
    draw();
    // The cards further down start runs too.
    $('.kx-agx-chips', visit.view)?.scrollIntoView({ block: 'nearest' });
  };
  const events = ['todos-changed', 'briefing-changed', 'records-changed', 'record-changed', 'role-runs-changed'] as const;
  // The arrow function reads `lists` at the time of drawing, so replacing the variable and calling
  // draw is enough to show new data.
  const draw = keepDrawn(visit, () => dashboard(lists, choose), ...events);
  const readAll = () => {
    void todos.load().catch(() => undefined);
    // The callback runs once for each list, with a single key each time.
    readLists((read) => {
      // Merging keeps the list that came earlier. If the events are there and the documents
      // arrive, plain assignment would throw the events away and show them as loading again.
      lists = { ...lists, ...read };
      draw();
    });
  };
  on('records-changed', ({ id }) => id || readAll(), visit.signal);
  readAll();
  void briefing.refresh();
}

/** Open todos, the riskiest first, then by the newest recording. */
function inbox(all: Todo[]): Todo[] {
  const madeAt = ({ record_id: id = '', created_at }: Todo) => timeOf(recordings.get(id) ?? { id, created_at });
  return all
    .filter(({ status = 'open' }) => status === 'open' || status === 'snoozed')
    .sort((one, other) => riskOf(other).localeCompare(riskOf(one)) || madeAt(other) - madeAt(one));
}

const UNREAD = html`<button type="button" class="desk-rows desk-none"
  @click=${() => void todos.load().catch(() => undefined)}>待办没有加载出来 · 点此重试</button>`;

function dashboard(lists: Lists, choose: (role: string) => void): TemplateResult {
  const open = inbox((todos.list ?? []).map(todos.now));
  const record = App.activeRecord;
  return html`<header>
      <small>Agent · 跨录音</small>
      <h2 id="kx-agx-title">基于 ${App.records.length} 段录音 · ${open.length} 条待办</h2>
      <small>全局处理待办 / 整理知识库 / 生成周报</small>
    </header>
    ${importantBanner()}
    <div class="desk-head"><h2>全局待办收件箱</h2><span id="kx-agx-todo-cnt">${open.length} 条</span></div>
    <div id="kx-agx-buckets">
      ${levels.map(([level, { long, about, tone }]) => {
        const count = open.filter((todo) => riskOf(todo) === level).length;
        return html`<div class="card"><span class="chip ${tone}">${long}</span><b>${count}</b><small>${about}</small></div>`;
      })}
    </div>
    ${open.length
      ? html`<ul id="kx-agx-todos" class="desk-rows">${open.slice(0, MOST_TODOS).map(todoRow)}</ul>`
      : todos.hasFailed ? UNREAD : html`<p class="desk-rows desk-none">还没有抽取出的待办</p>`}
    ${open.length > MOST_TODOS
      ? html`<button type="button" class="button quiet wide" data-proto-go="todohub">查看全部 ${open.length} 条 ›</button>`
      : ''}
    <div class="desk-head"><h2>跨录音动作</h2></div>
    <div class="kx-agx-acts">
      ${tile('weekly', 'chart', '生成本周周报', '聚合本周所有纪要')}
      ${tile('archive', 'document', '整理知识库', '抽实体 / 项目 / 关系')}
      ${tile('cross', 'globe', '跨录音找规律', '重复承诺 / 未闭环')}
      ${tile('batch-todos', 'spark', '批量落地 L0 待办', '所有自动级一键执行')}
    </div>
    ${glance(lists)}
    <details id="kx-agx-perrec">
      <summary>${icon('pin')}<span><b>对单条录音做精细处理</b><small
        id="kx-agx-perrec-meta">${record ? `当前：${record.title || '未命名'}` : '请先选一条录音'}</small></span></summary>
      <p class="kx-oc-hero" id="kx-oc-record-title">${record ? `基于《${record.title || '当前录音'}》` : '请先选一条录音'}</p>
      ${rolePane(record, role, choose)}
      ${outcomeCards(choose)}
      <button type="button" class="button wide" id="kx-multi-trigger" @click=${() => void launchMultiRuns()}>并发跑 6 角色</button>
    </details>`;
}

/**
 * The risk serves twice: as the text of the chip and, through its level, as the colour. A risk
 * without a level still gets a chip, but no tone.
 */
function todoRow(todo: Todo): TemplateResult {
  const risk = riskOf(todo);
  return html`<li>
    <button type="button" class="desk-row" @click=${() => void openRecord(todo.record_id)}>
      <span class="chip ${levelOf(risk).tone}">${risk}</span>
      <span class="body"><span class="t">${todoName(todo)}</span><span class="d">${todo.record_title || '未命名'}</span></span>
    </button>
  </li>`;
}

/**
 * The action is also written to the element as data-cross-act, the attribute that
 * __kxDispatchCrossAct reads from a tile it is given.
 */
function tile(act: CrossAct, sign: IconName, title: string, about: string): TemplateResult {
  return html`<button type="button" class="card" data-cross-act=${act}
    @click=${() => dispatchCrossAct(act)}>${icon(sign)}<b>${title}</b><small>${about}</small></button>`;
}
