import { html, nothing, type TemplateResult } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { emit, fmtPosition, icon, iconInText, openRecord } from '../../core';
import { dueText, todoKey, todoName, type Todo } from '../../core/todos';
import '../../core/ui/tick.css';
import { changeTodo, tickTodo } from './changes';
import { openTodoSheet } from './sheets';
import './todos.css';

/** 1:15, 60:00 */
const fmtQuote = (ms: number) => fmtPosition(Math.round(ms / 1000)).replace(/^0(?=\d)/, '');

/** A todo in a list. A read-only one can't be ticked, but opened. */
export function todoRow(known: Todo, { readonly = false } = {}): TemplateResult {
  const title = todoName(known);
  // The copy carries the displayed name, so the sheet, the tick and the button labels all use the
  // one shown in the row.
  const todo = { ...known, title };
  const { id, status, bucket } = todo;
  const isDone = status === 'done' && !readonly;
  // A tap anywhere in the row opens the todo, except on another button.
  const open = ({ target }: Event) => (target as Element).closest('button:not(.open)') || openTodoSheet(todo);
  // When the key changes, `keyed` has the inside of the row built anew instead of reusing the old
  // elements.
  return html`<li class="desk-row od-r od-tr ${isDone ? 'done' : ''}" data-td=${id} @click=${open}>${keyed(todoKey(todo), html`
    ${readonly
      ? nothing
      : html`<button type="button" class="od-tk tick" role="checkbox" data-tick=${id} aria-checked=${isDone} aria-label=${`完成：${title}`}
          @click=${() => isDone || void tickTodo(todo)}>${isDone ? icon('check') : nothing}</button>`}
    <div class="body">
      <button type="button" class="open t">${title}</button>
      <p class="d">${facts(todo, readonly)}</p>
    </div>
    ${bucket === 'overdue' && !readonly ? html`<span class="chip danger">逾期</span>` : nothing}`)}
  </li>`;
}

function facts(todo: Todo & { title: string }, readonly: boolean): unknown {
  const { id, title, owner, bucket, due, at, record_title } = todo;
  const parts: unknown[] = [];
  if (!owner?.trim() && !readonly) {
    const assign = () => void changeTodo(todo, { owner: '我' }, '已指给自己');
    parts.push(html`<b>未指派</b> · <button type="button" data-assign=${id} aria-label=${`指给我：${title}`} @click=${assign}>指给我</button>`);
  }
  const day = bucket !== 'today' && due ? dueText(due) : '';
  if (day) parts.push(day);
  if (typeof at === 'number') {
    parts.push(html`<button type="button" data-quote=${id} aria-label=${`听原话：${title}`}
      @click=${() => openQuote(todo)}>${iconInText('play')} ${fmtQuote(at)}</button>`);
  }
  // Beside a day to come there is room for the recording: two todos may differ only by theirs.
  if (record_title && parts.length === (day && bucket !== 'overdue' ? 1 : 0)) parts.push(html`<span>${record_title}</span>`);
  return parts.map((part, index) => (index ? html` · ${part}` : part));
}

/** Opens the recording where the todo was said. */
async function openQuote({ record_id, at = 0 }: Todo): Promise<void> {
  // `at` is in milliseconds and the event takes seconds: 75500 becomes 75.5. The moment is asked
  // for after the record has opened, and not at all if it didn't.
  if (record_id && (await openRecord(record_id))) emit('moment-wanted', { id: record_id, second: at / 1000 });
}
