import { fmtDate, type Recording } from '../../core';
import { isOpenTodo, type Todo } from '../../core/todos';
import { asText } from '../../net';
import type { Briefing, Initiative, PersonStat, TopicStat } from '../briefing';
import type { RunSummary } from '../runs/agent-run';

// Texts of the assistant's tab. People and topics are recognised by their names in titles.

type People = Pick<Briefing, 'people'>;

export interface Item {
  title?: string;
  content?: string;
  owner?: string;
  record_title?: string;
}

const textOf = ({ title, content }: Pick<Item, 'title' | 'content'>, fallback = '') => title || content || fallback;

const fullTextOf = (item: Item) => `${textOf(item)} ${item.record_title ?? ''}`;

const namedIn = <Named extends { name: string }>(all: Named[], text: string) => all.find(({ name }) => name && text.includes(name))?.name;

/** The person that an item is about, or else the first character of its text. */
export function personOf({ people }: People, item: Item): string {
  const owner = item.owner?.trim();
  if (owner && owner !== '我' && owner !== 'me') return owner;
  const matter = textOf(item, '办').replace(/^(承诺|待办|回复)[:：]?\s*/, '').trim();
  return namedIn(people, fullTextOf(item)) ?? (Array.from(matter)[0] || '办');
}

export const topicOf = ({ topics }: Pick<Briefing, 'topics'>, item: Item): string => namedIn(topics, fullTextOf(item)) ?? '';

export function runTitle({ people }: People, { record_title = '' }: RunSummary): string {
  const title = record_title.trim();
  const person = namedIn(people, title);
  if (!person) return title ? `回复：${title}` : '回复起草 · AI 草稿';
  // Without the name, "与王总的沟通会" would make no sense.
  const isInside = !title.startsWith(person) && !title.endsWith(person);
  const theme = isInside ? title : title.replace(person, '').replace(/^[\s·:：\-–的]+|[\s·:：\-–]+$/g, '');
  return `回复 ${person}：${theme || 'AI 草稿'}`;
}

/** The follow-ups to promises that haven't been kept. */
export const openFollowUps = ({ inits, kept }: Briefing) => inits.filter(({ target }) => !kept.includes(asText(target?.commitment_id)));

export const initiativeText = (initiative: Initiative) => (initiative.content || initiative.title || '').trim();

export function initiativeDue({ due, due_at }: Initiative): { text: string; tone: 'danger' | 'accent' } {
  const time = due || due_at;
  // A date without a time is a local day. Read as it is, it would begin at midnight in Greenwich.
  const day = fmtDate(`${time}T00:00`) || fmtDate(time);
  if (day === '今天') return { text: '今天到期', tone: 'danger' };
  return { text: day ? `${day}前` : '进行中', tone: 'accent' };
}

/** The todos that are due, or else all open ones, in the service's order. */
export function firstTodos(todos: Todo[], most: number): Todo[] {
  const open = todos.filter(isOpenTodo);
  const due = open.filter(({ bucket }) => bucket === 'overdue' || bucket === 'today');
  return (due.length ? due : open).slice(0, most);
}

/** The people whom open todos or follow-ups name, or else those met most often, in one line. */
export function peopleLine(about: Briefing, todos: Todo[]): string {
  const followUps = openFollowUps(about).map((initiative) => ({ ...initiative, title: initiativeText(initiative) }));
  const matters = [...todos.filter(isOpenTodo), ...followUps].map((item) => ({ owner: item.owner, text: fullTextOf(item) }));
  // One long text is searched much faster than thousands of short ones.
  const everything = matters.map(({ owner, text }) => `${owner} ${text}`).join('\n');
  const busy: string[] = [];
  for (const { name } of about.people) {
    if (!everything.includes(name)) continue;
    const count = matters.filter(({ owner, text }) => owner === name || text.includes(name)).length;
    if (count) busy.push(`${name} ${count} 件进行中`);
    if (busy.length === 3) break;
  }
  if (busy.length) return busy.join(' · ');
  const names = about.people.slice(0, 4).map(({ name }) => name).join(' · ');
  return about.people.length > 4 ? `${names}…` : names;
}

export function topicLine({ name }: TopicStat, recents: Recording[], people: PersonStat[]): string {
  const record = recents.find(({ title, decisions }) => `${title ?? ''} ${JSON.stringify(decisions ?? [])}`.includes(name));
  if (!record) return '点击问最新结论';
  const person = namedIn(people, `${record.title ?? ''}`);
  return `${person ? `${person} · ` : ''}最新：${record.title ?? ''}`;
}
