/*
 * Shows the notifications in a sheet, filtered by group and split into today's and earlier ones.
 * The state lives in module variables: openMessages resets it, load replaces the messages, and
 * paint draws what is there. Opening a message marks the loaded object first and tells the service
 * afterwards, whereas marking all waits for the service. The count that refreshUnread emits
 * returns here as an event, and causes another load when the service knows of more unread messages
 * than the sheet.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { $, icon, latest, on, parseTime, toast } from '../core';
import { openSheet, type Sheet, type SheetHead } from '../core/ui/sheet';
import { kindOf, type MessageGroup, type Notification } from '../core/message-kinds';
import { onReturn } from '../core/moments/on-return';
import { fmtAge } from '../core/text/age';
import { steadyTaps } from '../core/ui/steady-taps';
import { awaited } from '../core/ui/state';
import { told } from '../core/ui/told';
import { API, listOf, read, send, ServiceError } from '../net';
import './messages.css';
import { refreshUnread } from './unread';

type Filter = MessageGroup | 'all';

const FILTERS: [Filter, string][] = [
  ['all', '全部'],
  ['approve', '待确认'],
  ['summary', '纪要'],
  ['todo', '待办'],
  ['report', '报告'],
  ['account', '账户'],
];

/**
 * Set only while the sheet is open. This prevents a second one, and a paint that comes after
 * closing does nothing.
 */
let sheet: Sheet | undefined;
/** Undefined while loading. */
let messages: Notification[] | undefined;
let problem = '';
let filter: Filter = 'all';
const loading = latest();
const keepSteady = steadyTaps();

export function openMessages(): void {
  if (sheet) return;
  messages = undefined;
  filter = 'all';
  sheet = openSheet({ title: '消息中心', name: 'msgs', onClose: () => (sheet = undefined) });
  onReturn(load, sheet.signal);
  // The feature that a message is about may still be loading.
  on('message-kind-defined', paint, sheet.signal);
  // The user may be waiting here for a finished export.
  on('unread-counted', (unread) => unread > (messages?.filter(isUnread).length ?? 0) && void load(), sheet.signal);
  void load();
}

async function load(): Promise<void> {
  // Loads can overlap, started by a return, a new count or the retry button. Only the newest may
  // change the messages or the problem, so a slow older answer can't overwrite a later one.
  const isNewest = loading.begin();
  problem = '';
  paint();
  try {
    const { items } = await read<{ items?: Notification[] }>(API.notifications, { retries: 2 });
    if (!isNewest()) return;
    messages = listOf(items);
  } catch (error) {
    if (!isNewest()) return;
    // An error of another class, or one with a falsy status, is shown as a network failure.
    const status = error instanceof ServiceError && error.status;
    problem = status ? `服务返回 ${status}` : '网络连接失败';
  }
  paint();
}

const waiting = awaited();
const failure = () => html`<button type="button" class="state kx-msgs-empty kx-msgs-retry" @click=${load}>
  ${icon('retry')}<strong>加载失败 · 点击重试</strong><span>${problem}，稍后再试或点此重新加载</span>
</button>`;

const isIn = (group: Filter) => (message: Notification) => group === 'all' || kindOf(message).group === group;

function paint(): void {
  // Waiting and failure fill the sheet only until a list has been loaded. A failed reload leaves
  // the earlier list on display.
  if (!messages) return sheet?.update(problem ? failure() : waiting);
  const shown = messages.filter(isIn(filter));
  sheet?.update(html`${messages.length > 0 ? chips(messages) : nothing}${shown.length > 0 ? list(shown) : empty()}`, head(messages, shown));
  const rows = sheet && $('#kx-msgs-list', sheet.element);
  // The joined ids change when rows appear, vanish or move, but not when a message is merely read.
  if (rows) keepSteady(rows, shown.map(({ id }) => id).join());
}

const isUnread = ({ read_at }: Notification) => !read_at;

/**
 * The unread count follows the chosen filter, but the button marks the messages of all groups.
 * With 5 unread, 2 of them to-dos, the to-do filter shows 2 and the button marks all 5.
 */
function head(messages: Notification[], shown: Notification[]): Partial<SheetHead> {
  if (messages.length === 0) return { sub: undefined, actions: undefined };
  const unread = shown.filter(isUnread).length;
  return {
    sub: html`<span class="kx-msgs-sub ${unread > 0 ? 'unread' : ''}">${told(unread > 0 ? `${unread} 条未读` : '全部已读')}</span>`,
    actions: html`<button
      type="button"
      class="icon-button kx-msgs-allread"
      title="全部标为已读"
      aria-label="全部标为已读"
      @click=${readAll}
    >
      ${icon('checks')}
    </button>`,
  };
}

/**
 * Only groups that have messages get a chip. If a reload empties the chosen group, its chip
 * vanishes but the filter stays; the empty state is shown, and the chip for all messages leads
 * back.
 */
function chips(messages: Notification[]): TemplateResult {
  // Counts the whole group, including messages that have been read.
  const waiting = messages.filter(isIn('approve')).length;
  return html`<div class="kx-msgs-segs" role="group" aria-label="消息分类">
    ${FILTERS.filter(([group]) => messages.some(isIn(group))).map(([group, name]) => {
      const choose = () => {
        filter = group;
        paint();
      };
      const isOn = group === filter;
      return html`<button
        type="button"
        class="chip kx-msgs-seg ${isOn ? 'accent on' : ''}"
        data-g=${group}
        aria-pressed=${isOn}
        @click=${choose}
      >
        ${name}${group === 'approve' ? ` ${waiting}` : ''}
      </button>`;
    })}
  </div>`;
}

const empty = () => html`<div class="state kx-msgs-empty">
  ${icon('check')}<strong>${filter === 'all' ? '还没有消息' : '这一类暂无消息'}</strong><span>整理完成、待办到期或有操作待确认时会在这里提醒你</span>
</div>`;

function list(shown: Notification[]): TemplateResult {
  // Compares calendar days in local time, not 24 hours: at 00:10, a message from 23:50 is already
  // an earlier one. A time that can't be parsed also lands there.
  const isToday = ({ created_at }: Notification) => parseTime(created_at)?.toDateString() === new Date().toDateString();
  const day = (name: string, of: Notification[]) =>
    of.length > 0 ? html`<h3 class="kx-msgs-grp">${name}</h3>${repeat(of, ({ id }) => id, row)}` : nothing;
  return html`<div id="kx-msgs-list">${day('今天', shown.filter(isToday))}${day('更早', shown.filter((message) => !isToday(message)))}</div>`;
}

function row(message: Notification): TemplateResult {
  const kind = kindOf(message);
  const tag = typeof kind.tag === 'function' ? kind.tag(message) : kind.tag;
  return html`<button
    type="button"
    class="kx-msg-item kx-has-${tag?.tone ?? 'accent'} ${message.read_at ? '' : 'unread'}"
    data-id=${message.id}
    @click=${() => open(message)}
  >
    <span class="kx-msg-ico">${icon(kind.icon ?? 'bell')}</span>
    <span class="kx-msg-body">
      <span class="kx-msg-t">${message.read_at ? nothing : html`<span class="visually-hidden">未读</span>`}${message.title || '通知'}</span>
      ${message.body ? html`<span class="kx-msg-d">${message.body}</span>` : nothing}
      <span class="kx-msg-time">${fmtAge(message.created_at)}</span>
    </span>
    ${tag ? html`<span class="chip ${tag.tone === 'mute' ? '' : 'accent'} kx-msg-tag ${tag.tone ?? ''}">${tag.text}</span>` : nothing}
  </button>`;
}

function open(message: Notification): void {
  if (!message.read_at) {
    // The row changes before the service has answered. If the request fails, the sheet may hold 2
    // unread messages while the service counts 3; the refreshed count then exceeds the local one,
    // and a reload restores the service's state.
    message.read_at = new Date().toISOString();
    paint();
    // The dot on the bell shows the service's count, even if this request has failed.
    void markRead({ ids: [message.id] }).then(() => refreshUnread());
  }
  const kind = kindOf(message);
  if (!kind.open) return;
  if (!kind.staysOpen) sheet?.close();
  // Opening may have changed the message's tag.
  void Promise.resolve(kind.open(message)).then(paint);
}

async function readAll(): Promise<void> {
  if (!(await markRead({}))) return toast('网络不稳，请稍后再试');
  // Messages that were read before keep their own time.
  for (const message of messages ?? []) message.read_at ??= new Date().toISOString();
  // The request also marks messages that have arrived since, so these must be displayed.
  void load();
  void refreshUnread();
}

/**
 * Without ids, the request covers all messages. A failure becomes false instead of a rejection, so
 * open refreshes the count in either case.
 */
async function markRead(which: { ids?: string[] }): Promise<boolean> {
  return send('PATCH', API.notificationsRead, which).then(() => true, () => false);
}
