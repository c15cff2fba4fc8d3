import { html, nothing, type TemplateResult } from 'lit-html';
import { type Recording } from '../../core';
import { API } from '../../net';
import { send } from '../requests';
import { todosOf, type TodoItem } from '../says/minutes';
import { repaint } from '../shown';
import { blockHead } from './block-head';

/** What the user has changed here since the record was read. New minutes bring new todos under the same ids. */
const changes = new Map<string, Partial<TodoItem> & { done?: boolean }>();

const keyOf = ({ id, title }: TodoItem) => `${id} ${title}`;

/** Shown at once, and taken back when the service doesn't accept it. */
async function change(record: Recording, todo: TodoItem, field: 'status' | 'due' | 'owner', value: string, now: Partial<TodoItem> & { done?: boolean }): Promise<void> {
  const before = changes.get(keyOf(todo)) ?? {};
  changes.set(keyOf(todo), { ...before, ...now });
  repaint();
  try {
    await send('POST', API.wsTodo(todo.id, field, record.id), { record_id: record.id, [field]: value });
  } catch {
    const kept = { ...changes.get(keyOf(todo)) };
    for (const name of Object.keys(now) as (keyof typeof now)[]) delete kept[name];
    changes.set(keyOf(todo), kept);
    repaint();
  }
}

const WORDS = ['今天', '明天', '本周'] as const;

/** The local day that a word means; "本周" is the coming Sunday. */
export function dayOf(word: (typeof WORDS)[number], today = new Date()): string {
  const ahead = word === '今天' ? 0 : word === '明天' ? 1 : 7 - today.getDay();
  const day = new Date(today.getFullYear(), today.getMonth(), today.getDate() + ahead);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}

export function todosCard(record: Recording): TemplateResult | typeof nothing {
  const todos = todosOf(record);
  if (todos.length === 0) return nothing;
  return html`<section class="card kx-zdt-c">
    ${blockHead('list', `本次新增 ${todos.length} 件待办`)}
    <ul data-zdt-todos>${todos.map((todo) => row(record, todo))}</ul>
  </section>`;
}

function row(record: Recording, todo: TodoItem): TemplateResult {
  const { title, owner, due, done = false } = { ...todo, ...changes.get(keyOf(todo)) };
  const assign = () => change(record, todo, 'owner', '我', { owner: '我' });
  const plan = (word: (typeof WORDS)[number]) => change(record, todo, 'due', dayOf(word), { due: word });
  return html`<li class="r ${done ? 'done' : ''}" data-zttodo=${todo.id}>
    <button type="button" class="z-tk" role="checkbox" data-zttick=${todo.id} aria-checked=${done} aria-label=${`完成：${title}`} @click=${() => change(record, todo, 'status', 'done', { done: true })}></button>
    <div class="rbody">
      <p class="t">${title}</p>
      <p class="d">
        ${owner ? html`<span>${owner}</span>` : html`<b>未指派</b><button type="button" data-ztassign=${todo.id} aria-label=${`指给我：${title}`} @click=${assign}>指给我</button>`}
        <i aria-hidden="true">·</i>
        ${due ? html`<span>${due}</span>` : html`<b>未定</b>${WORDS.map((word) => html`<button type="button" data-ztdue=${todo.id} aria-label=${`${word}：${title}`} @click=${() => plan(word)}>${word}</button>`)}`}
      </p>
    </div>
  </li>`;
}
