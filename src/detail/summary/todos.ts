import { html, nothing, type TemplateResult } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { icon, recordings, type Recording } from '../../core';
import { dayOf, dueText, todoKey, todos, type DayWord, type TodoChange } from '../../core/todos';
import '../../core/ui/tick.css';
import { tellFailure } from '../failure-text';
import { langOf } from '../language/apply-translation';
import { languageChip } from '../language/language-chip';
import { todosOf, type TodoItem } from '../content/minutes';
import { blockHead } from './block-head';

/**
 * Each word is both a button's text and the argument from which `dayOf` gets the due day.
 */
const WORDS: DayWord[] = ['今天', '明天', '本周'];

/** The todos that the user hasn't removed, in their present state. `read`: the recording in its display language. */
export function listedTodos(record: Recording, read = record): (TodoItem & TodoChange)[] {
  const { todo_status = {} } = record.metadata ?? {};
  return todosOf(read)
    .map((todo, index) => todos.now<TodoItem & TodoChange>({ ...todo, status: todo_status[index] }))
    .filter(({ title, status }) => title && status !== 'canceled' && status !== 'deleted');
}

/** `read`: the recording in its display language, which can be changed here if the minutes begin with the todos. */
export function todosCard(record: Recording, read: Recording, isFirst: boolean): TemplateResult | typeof nothing {
  const listed = listedTodos(record, read);
  if (listed.length === 0) return nothing;
  const lang = langOf(record, 'minutes', read !== record);
  const own = named(record);
  return html`<section class="card kx-zdt-c">
    ${blockHead('list', `本次新增 ${listed.length} 件待办`, isFirst ? languageChip(record, 'minutes') : undefined)}
    <ul data-zdt-todos>${listed.map((todo) => row(own.find(({ id }) => id === todo.id)!, todo, lang))}</ul>
  </section>`;
}

/** The todos in the recording's own language. */
const named = (record: Recording) => todosOf(record).map(({ id, title }) => ({ id, title, record_id: record.id }));

/** `own`: the todo in the recording's own language. */
function row(
  own: ReturnType<typeof named>[number],
  { id, title, owner, due, status }: TodoItem & TodoChange,
  lang: ReturnType<typeof langOf>,
): TemplateResult {
  const of = own.record_id;
  const change = (fields: TodoChange) => {
    void todos.change(own, fields, async () => named(await recordings.read(of))).catch(() => tellFailure(of, '操作失败，请重试'));
  };
  const done = status === 'done';
  return html`<li class="r ${done ? 'done' : ''}" data-zttodo=${id}>${keyed(todoKey(own), html`
    <button
      type="button"
      class="z-tk tick"
      role="checkbox"
      data-zttick=${id}
      aria-checked=${done}
      aria-label=${`完成：${title}`}
      @click=${() => change({ status: 'done' })}
    >${done ? icon('check') : nothing}</button>
    <div class="rbody">
      <p class="t" lang=${lang}>${title}</p>
      <p class="d">
        ${owner
          ? html`<span>${owner}</span>`
          : html`<b>未指派</b><button
              type="button" data-ztassign=${id} aria-label=${`指给我：${title}`} @click=${() => change({ owner: '我' })}
            >指给我</button>`}
        ${due
          ? html`<span>${dueText(due)}</span>`
          : html`<b>未定</b>${WORDS.map((word) => html`<button
              type="button" data-ztdue=${id} aria-label=${`${word}：${title}`} @click=${() => change({ due: dayOf(word) })}
            >${word}</button>`)}`}
      </p>
    </div>`)}
  </li>`;
}
