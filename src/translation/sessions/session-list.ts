import { html, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { fmtDur, icon, latest, on, timeOf, type IconName } from '../../core';
import { onReturn } from '../../core/moments/on-return';
import { awaited, unread } from '../../core/ui/state';
import '../../core/ui/chip-line.css';
import { API, dataOwner, loadTokens, read, whenUserLeaves } from '../../net';
import { chineseShort } from '../languages';
import { keptTalks } from './kept-talks';
import { saveLostTalks } from './save-talk';
import { languagesOf, sessionsOf, whenTranslated, type TranslateSession } from './session';
import { openSession, type SessionEvents } from './session-sheet';

const FILTERS = [['all', '全部'], ['recent7', '近 7 天'], ['conversation', '对话'], ['listen', '同传'], ['text', '文本']] as const;
type Filter = (typeof FILTERS)[number][0];

const WEEK_MS = 7 * 86_400_000;
const LIMIT = 50;

/** A filtered list of saved translations. It outlives its screen, which shows the last state at once. */
export class SessionList {
  failed = false;
  /** The service may have more sessions than it returns. */
  isCut = false;
  /** Null while unknown. */
  items: TranslateSession[] | null = null;
  private filter: Filter = 'all';
  private readonly loads = latest();
  /** Draws the current screen. A request of an earlier screen may end here too. */
  private changed = () => {};

  /** `unfiltered`: how many sessions to load without a filter. */
  constructor(private readonly unfiltered = LIMIT) {
    whenUserLeaves(() => {
      this.loads.begin();
      this.items = null;
    });
  }

  get isFiltered(): boolean {
    return this.filter !== 'all';
  }

  /** Loads the list now and at each return, until the signal aborts. */
  show(changed: () => void, signal: AbortSignal): void {
    this.changed = changed;
    const look = () => {
      void this.load();
      void this.saveLost();
    };
    onReturn(look, signal);
    on('new-day', changed, signal);
    look();
  }

  private async saveLost(): Promise<void> {
    if (await saveLostTalks()) await this.load();
    else this.changed();
  }

  readonly load = async (): Promise<void> => {
    const isNewest = this.loads.begin();
    const kind = this.filter === 'all' || this.filter === 'recent7' ? undefined : this.filter;
    const since = this.filter === 'recent7' ? Date.now() - WEEK_MS : -Infinity;
    const address = API.translateSessionsOf(this.isFiltered ? LIMIT : this.unfiltered, kind);
    const reply = await read<{ items?: TranslateSession[] }>(address).catch(() => undefined);
    if (!isNewest()) return;
    if (reply) {
      this.items = sessionsOf(reply).filter((session) => timeOf(session) >= since);
      this.isCut = this.items.length >= LIMIT;
    }
    this.failed = !this.items;
    this.changed();
  };

  filters(): TemplateResult {
    const choose = (filter: Filter) => () => {
      this.filter = filter;
      this.items = null;
      this.failed = false;
      this.changed();
      void this.load();
    };
    return html`<div class="chip-line" role="group" aria-label="筛选">${FILTERS.map(([filter, name]) => {
      const on = filter === this.filter;
      return html`<button type="button" class="chip ${on ? 'accent' : ''}" aria-pressed=${on} @click=${choose(filter)}>${name}</button>`;
    })}</div>`;
  }

  rows(sessions: TranslateSession[]): TemplateResult {
    const events = (session: TranslateSession) => ({ changed: this.load, deleted: () => this.drop(session) });
    return html`<ul class="desk-rows">${repeat(sessions, ({ id }) => id, (session) => row(session, events(session)))}</ul>`;
  }

  private drop({ id }: TranslateSession): void {
    this.items = this.items?.filter((session) => session.id !== id) ?? null;
    this.changed();
    void this.load();
  }
}

const KINDS: { [kind: string]: [name: string, icon: IconName] } = {
  conversation: ['对话', 'chat'],
  listen: ['同传', 'headset'],
  text: ['文本翻译', 'document'],
};

function row(session: TranslateSession, events: SessionEvents): TemplateResult {
  const { kind, title, created_at, duration_sec, archived, record_id } = session;
  const [name, picture] = KINDS[kind] ?? KINDS.conversation!;
  const [source, target] = languagesOf(session).map(chineseShort);
  const isText = kind === 'text';
  const pair = `${source}${kind === 'conversation' ? '↔' : '→'}${target}`;
  const about = [whenTranslated(created_at), duration_sec ? fmtDur(duration_sec) : '', isText ? '文本' : '', pair];
  return html`<li><button type="button" class="desk-row od-r" @click=${() => openSession(session, events)}>
    <span class="od-ric">${icon(picture)}</span>
    <span class="body">
      <span class="t">${title ? (isText ? `“${title}”` : title) : name}</span>
      <span class="d">${about.filter(Boolean).join(' · ')}</span>
    </span>
    ${archived && record_id ? html`<span class="chip accent">已存纪要</span>` : isText ? icon('forward') : html`<span class="chip">未存档</span>`}
  </button></li>`;
}

/** What stands above the rows or in their place. Talks that the service doesn't have yet are counted: they would seem lost. */
export function listState(list: SessionList, empty: unknown): TemplateResult {
  const unsaved = keptTalks().filter(({ owner, session }) => owner === dataOwner() && !session).length;
  return html`${unsaved > 0 ? html`<p class="od-foot">${unsaved} 段翻译已保留在本机，稍后自动存档</p>` : nothing}${stateOf(list, unsaved, empty)}`;
}

function stateOf({ failed, items, isFiltered, load }: SessionList, unsaved: number, empty: unknown): TemplateResult | typeof nothing {
  if (failed) return unread(load, loadTokens().access ? '翻译记录没有加载出来' : '登录后可查看翻译记录');
  if (!items) return awaited(undefined, 'od-foot');
  const isEmpty = items.length === 0 && (unsaved === 0 || isFiltered);
  return isEmpty ? html`<div class="state">${icon('document')}${empty}</div>` : nothing;
}
