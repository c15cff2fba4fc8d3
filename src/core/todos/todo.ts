import { fmtDay } from '../text/format';

// A todo in the service's list of all recordings. Every field but `id` may be absent.

export interface Todo {
  id: string;
  title?: string;
  content?: string;
  /** Empty: unassigned. "我" or "me": the user. */
  owner?: string;
  /** Absent: open. */
  status?: 'open' | 'done' | 'snoozed' | 'canceled' | 'deleted';
  /** The part of the list that the todo belongs to, by its due day. */
  bucket?: 'overdue' | 'today' | 'week' | 'later' | 'undated';
  /** YYYY-MM-DD */
  due?: string;
  /** Position in the recording, in ms. */
  at?: number;
  record_id?: string;
  record_title?: string;
  created_at?: string;
  /** Absent: none. */
  reminder?: 'none' | 'due_09' | 'prev_18';
  risk_level?: 'L0' | 'L1' | 'L2';
}

export type TodoCounts = { [part in 'all' | NonNullable<Todo['bucket']>]?: number };

/** The fields that a user can change, one at a time. */
export type TodoChange = Partial<Pick<Todo, 'status' | 'due' | 'owner' | 'reminder'>>;

export const isOpenTodo = ({ status = 'open' }: Todo) => status === 'open';

const DAY_MS = 86_400_000;

/** The bucket of a due day. Weeks end on Sunday. */
export function bucketOf(due: string | undefined, today = new Date()): NonNullable<Todo['bucket']> {
  const date = new Date(`${due}T00:00`);
  if (Number.isNaN(date.getTime())) return 'undated';
  const days = Math.round((date.getTime() - new Date(today).setHours(0, 0, 0, 0)) / DAY_MS);
  if (days < 0) return 'overdue';
  if (days === 0) return 'today';
  return days <= (7 - today.getDay()) % 7 ? 'week' : 'later';
}

/** The time of a reminder: at 9:00 on the due day, or at 18:00 on the day before. Undefined without a due day. */
export function reminderTime(reminder: 'due_09' | 'prev_18', due?: string): Date | undefined {
  const time = new Date(`${due}T09:00`);
  if (reminder === 'prev_18') time.setHours(-6);
  return Number.isNaN(time.getTime()) ? undefined : time;
}

const DAYS_AHEAD = {
  今天: () => 0,
  明天: () => 1,
  /** The coming Sunday, never the same day. */
  本周: (today: Date) => 7 - today.getDay(),
  下周: () => 7,
};

export type DayWord = keyof typeof DAYS_AHEAD;

/** The local day that a word stands for, as YYYY-MM-DD. */
export function dayOf(word: DayWord, today = new Date()): string {
  return isoDay(new Date(today.getFullYear(), today.getMonth(), today.getDate() + DAYS_AHEAD[word](today)));
}

/** 昨天, 今天, 明天, 3月18日: a due day, given as YYYY-MM-DD. Another text, such as 下周, stays as it is. */
export const dueDay = (due: string) => (due === dayOf('明天') ? '明天' : fmtDay(`${due}T00:00`) || due);

/** 3月18日 到期. What the service has heard in other words, such as 尽快, is no day and stays as it is. */
export const dueText = (due: string) => (bucketOf(due) === 'undated' ? due : `${dueDay(due)} 到期`);

/** The local day as YYYY-MM-DD. */
export function isoDay(day: Date): string {
  const two = (value: number) => String(value).padStart(2, '0');
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}
