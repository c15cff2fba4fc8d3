/*
 * Shows one person's profile and keeps it correct when names are merged while it is open. The name
 * from the visit is translated through the merged names at each use, so a page opened with an old
 * name continues under the new one. Each load shows the last known data at once if it belongs to
 * the same person, then replaces it with the reply. The last person and the merged names outlive a
 * visit, and are cleared when the user leaves.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { fmtDate, icon, navigateTo, on, openRecord, type IconName, type Visit } from '../core';
import { onReturn } from '../core/moments/on-return';
import { changeSubject } from '../core/places/place';
import { dueDay } from '../core/todos';
import { screenHead } from '../core/ui/screen-head';
import { avatar } from '../core/ui/avatar';
import { awaited, unread } from '../core/ui/state';
import '../core/ui/chip-line.css';
import { whenUserLeaves } from '../net';
import './memory.css';
import { filled, isNobody, readPerson, withoutDeleted, type Person } from './person';

const MOST_RECORDS = 5;
const MOST_OPEN = 2;
const MOST_TOPICS = 4;

/** The last shown person, for a user who returns from a recording. */
let kept: Person | undefined;

/** Merged names, and the names that replace them. */
const merged = new Map<string, string>();
// Removing the surviving name first prevents a circle. If B was merged into A and later A into B,
// the map would otherwise hold both directions, and looking up either name would never end.
on('people-merged', ({ name, aliases }) => {
  merged.delete(name);
  for (const alias of aliases) merged.set(alias, name);
});

/** For the next user, the same names may belong to other people. */
whenUserLeaves(() => {
  kept = undefined;
  merged.clear();
});

/**
 * Follows a chain of merges to its end: with A → B and B → C, A gives C.
 */
function nameNow(name: string): string {
  const other = merged.get(name);
  return other === undefined ? name : nameNow(other);
}

/** The details of one person, with links to their recordings. */
export function enter({ view, signal, of, returning }: Visit): void {
  if (!of) return navigateTo('memory');
  // A merged name that is listed again belongs to a new person.
  if (!returning) merged.delete(of);
  // Looks up the name at each paint, so the title follows a merge even while a request is running.
  const paint = (content: TemplateResult, sub: string) => !signal.aborted && render(page(nameNow(of), sub, content), view);
  const show = (known: Person) => {
    const person = withoutDeleted(known);
    paint(body(person), figures(person));
  };
  // Runs at the start, after a merge, on a new day, on return and as a retry. The name is fixed at
  // the beginning, so the end of the request can tell whether it still applies.
  const load = async () => {
    const name = nameNow(of);
    if (kept?.name === name) show(kept);
    else paint(awaited(undefined, 'desk-none'), '聚合中…');
    try {
      const person = await readPerson(name, signal);
      // After a merge in the meantime, a request for the new name is under way.
      if (signal.aborted || name !== nameNow(of)) return;
      // Stored under the requested name, because the reply may carry a different spelling. The
      // comparison with the kept name would then fail at the next load, and the page would show
      // the placeholder again.
      kept = { ...person, name };
      show(kept);
    } catch (error) {
      // A failure for a name that has been replaced meanwhile says nothing about the person now
      // shown.
      if (name !== nameNow(of)) return;
      // An unknown name is shown as a person without data. Other failures keep earlier data of
      // this person on the screen, and show the error only if there is none.
      if (isNobody(error)) show(filled(name));
      else if (kept?.name !== name) paint(unread(load), '');
    }
  };
  // The new name must already be in the map when this runs, which is the work of the listener at
  // the top.
  on('people-merged', () => {
    changeSubject(nameNow(of));
    void load();
  }, signal);
  on('new-day', load, signal);
  onReturn(load, signal);
  void load();
}

/**
 * Counts the full lists, so the numbers can exceed the rows below.
 */
const figures = ({ meetings, assigned_todos, unfulfilled_commitments }: Person) =>
  `${meetings} 段相关记录 · 待办 ${assigned_todos.length} · 承诺 ${unfulfilled_commitments.length}`;

function page(name: string, sub: string, content: TemplateResult): TemplateResult {
  return html`<div class="od-person-root" id="od-person-root">
    ${screenHead({ title: name, sub: '人物档案 · 记忆自动沉淀', back: 'memory' })}
    <section class="card who">
      ${avatar(name, 0)}
      <span class="body"><b>${name}</b><small id="od-ps-sub">${sub}</small></span>
      <span class="chip warn">补录声纹</span>
    </section>
    ${content}
  </div>`;
}

function body({ name, timeline, unfulfilled_commitments, assigned_todos, topics }: Person): TemplateResult {
  const open = [
    ...unfulfilled_commitments
      .slice(0, MOST_OPEN)
      .map(({ content, due, status, record_id }) =>
        row('clock', `承诺：${content ?? ''}`, due ? `截止 ${dueDay(due)}` : (status ?? ''), record_id, 'late'),
      ),
    ...assigned_todos.slice(0, MOST_OPEN).map(({ title, at, record_id }) => row('check', title ?? '', fmtDate(at), record_id)),
  ];
  const records = timeline.slice(0, MOST_RECORDS).map(({ id, title, created_at, decisions_count, todos_count }) => {
    const facts = [fmtDate(created_at), decisions_count && `决策${decisions_count}`, todos_count && `待办${todos_count}`];
    return row('document', title || '录音', facts.filter(Boolean).join(' · '), id);
  });
  const question = (topic: string) => `和${name}聊过的「${topic}」有什么结论？`;
  return html`
    <div class="desk-head"><h2>相关记录</h2></div>
    <div class="desk-rows" id="od-ps-recs">${records.length ? records : html`<p class="desk-none">该人物暂无关联记录</p>`}</div>
    <div class="desk-head"><h2>进行中</h2></div>
    <div class="desk-rows" id="od-ps-open">${open.length ? open : html`<p class="desk-none">暂无进行中的待办或承诺</p>`}</div>
    <div class="desk-head"><h2>高频话题</h2></div>
    <div class="chip-line" id="od-ps-topics">
      ${topics.length
        ? topics.slice(0, MOST_TOPICS).map((topic) => html`<button
          type="button"
          class="chip accent"
          data-kx-ask=${question(topic)}
        >
          ${topic}
        </button>`)
        : html`<span class="chip">沉淀中</span>`}
    </div>`;
}

/**
 * Draws a button that opens the recording, or a plain block if there is no id to open.
 */
function row(picture: IconName, title: string, facts: string, recordId?: string, tone = ''): TemplateResult {
  const content = html`<span class="od-ric ${tone}">${icon(picture)}</span>
    <span class="body"><span class="t">${title}</span><span class="d">${facts}</span></span>`;
  // Without a recording, the row can't be opened.
  if (!recordId) return html`<div class="desk-row">${content}</div>`;
  return html`<button
    type="button"
    class="desk-row"
    data-rec=${recordId}
    @click=${() => void openRecord(recordId)}
  >
    ${content}${icon('forward')}
  </button>`;
}
