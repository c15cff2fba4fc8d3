import { html, nothing, type TemplateResult } from 'lit-html';
import { fmtMonthDay, icon, openRecord, toast, type IconName } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { dayOf, reminderTime, todos, type DayWord, type Todo, type TodoChange } from '../../core/todos';
import { injected } from '../../shell';
import '../../core/ui/action-row.css';
import { changeTodo, FAILED } from './changes';
import './todos.css';

// Sheets with the actions on a todo. After a choice, a sheet is inert until the service has answered.

type Choose = (fields: TodoChange, done: string, failed?: string) => () => void;
/**
 * Runs at each drawing, so again when a choice makes the sheet busy. Calling `choose` while
 * drawing sends nothing; the function it returns does.
 */
type Content = (choose: Choose, close: () => void) => TemplateResult;

/** Opens a sheet of choices, drawn by `content`. It closes once the chosen change has ended. */
function openChoices(todo: Todo, head: { title: string; sub?: string }, content: Content): void {
  // `choose` and `sheet` are declared further down, so the first drawing has to wait until
  // `choose` has its value.
  const draw = (busy: boolean) =>
    html`<div class="todo-sheet" ?inert=${busy} aria-busy=${busy}>${content(choose, () => sheet.close())}</div>`;
  const choose: Choose = (fields, done, failed = FAILED) => () => {
    // Redrawn as inert before the request starts, so that a second tap can't send another change
    // meanwhile.
    sheet.update(draw(true));
    void changeTodo(todo, fields, done, failed).then(() => sheet.close());
  };
  const sheet = openSheet({ ...head, name: 'od-sheet' }, nothing);
  sheet.update(draw(false));
}

const DAYS: DayWord[] = ['明天', '本周', '下周'];

/**
 * An empty title falls back to a general word, and without a recording title the sheet has no
 * second line.
 */
export function openTodoSheet(todo: Todo): void {
  const { title, record_id, record_title, status } = todo;
  openChoices(todo, { title: title || '待办', sub: record_title && `来自 ${record_title}` }, (choose, close) => {
    const row = (name: IconName, label: string, run: () => void, look = '') =>
      html`<button type="button" class="action-row ${look}" @click=${run}>${icon(name)}${label}</button>`;
    // The sheet closes first, then the recording opens. Without a record id the row is left out.
    const source = record_id ? row('document', '查看来源', () => (close(), void openRecord(record_id))) : nothing;
    const remove = row('trash', '删除', choose({ status: 'deleted' }, '已删除'), 'danger');
    if (status === 'done') {
      return html`
        <button type="button" class="button primary" @click=${choose({ status: 'open' }, '已恢复')}>标为未完成</button>
        <div>${source}${remove}</div>`;
    }
    // The day buttons add T00:00 to the date because JavaScript reads a bare date as UTC: west of
    // Greenwich, the 4th would then be shown as the 3rd.
    return html`
      <button type="button" class="button primary" @click=${choose({ status: 'done' }, '已完成')}>标为完成</button>
      <div class="three">
        ${DAYS.map((word) => {
          const due = dayOf(word);
          return html`<button type="button" class="button two-lines"
            @click=${choose({ due }, '已改期', '改期失败，请重试')}>${word}<small>${fmtMonthDay(new Date(`${due}T00:00`))}</small></button>`;
        })}
      </div>
      <div>
        ${row('clock', '推迟处理', choose({ status: 'snoozed' }, '已推迟'))}
        ${row('bell', '提醒我', () => (close(), openReminderSheet(todo)))}
        ${source}
        ${row('close', '取消这条', choose({ status: 'canceled' }, '已取消'))}
        ${remove}
      </div>`;
  });
}

const REMINDERS = [
  { value: 'none', label: '不提醒', note: '仅在待办中心显示' },
  { value: 'due_09', label: '到期当天 09:00', note: '当天早晨统一提醒' },
  { value: 'prev_18', label: '到期前一天 18:00', note: '提前一晚提醒' },
] as const;

/** Why a reminder wouldn't come as the todo is; undefined when it would. */
function obstacle(reminder: (typeof REMINDERS)[number]['value'], due?: string): string | undefined {
  // Turning reminders off needs no date. For the others a missing time is reported before a past
  // one, and the answer replaces the note on the button without disabling it.
  if (reminder === 'none') return undefined;
  const time = reminderTime(reminder, due);
  if (!time) return '还没有日期，定了日期才会提醒';
  return time < new Date() ? '这个时间已过，改期后才会提醒' : undefined;
}

function openReminderSheet(todo: Todo): void {
  const { reminder = 'none', due } = todos.now(todo);
  openChoices(todo, { title: '提醒我', sub: todo.title }, (choose, close) => html`
    ${REMINDERS.map(({ value, label, note }) => html`<button
      type="button"
      class="button two-lines ${value === reminder ? 'primary' : ''}"
      aria-pressed=${value === reminder}
      @click=${choose({ reminder: value }, value === 'none' ? '已关闭提醒' : '已设置提醒', '设置失败，请重试')}
    >
      ${label}<small>${obstacle(value, due) ?? note}</small>
    </button>`)}
    ${injected.has('addToCalendar')
      ? html`<button type="button" class="button muted two-lines"
          @click=${() => (close(), void addToCalendar(todo))}>加入系统日历<small>只写标题与时间，不写录音内容或原话</small></button>`
      : nothing}
    <p>提醒会出现在消息中心，不会推送到通知栏</p>`);
}

async function addToCalendar({ title, due = '' }: Todo): Promise<void> {
  // Stays false if the request throws or the answer lacks `ok: true`, so the toast in `finally`
  // then reports a failure.
  let added = false;
  try {
    added = (await injected.ask('addToCalendar', { title: title || '待办', date: due }))?.ok === true;
  } finally {
    toast(added ? '已加入日历' : '加入日历失败');
  }
}
