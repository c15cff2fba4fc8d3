import { html, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { fmtDur, icon, latest, on, timeOf, toast, type IconName, type Visit } from '../../core';
import { onReturn } from '../../core/moments/on-return';
import { keepingRowFocus } from '../../core/ui/keeping-row-focus';
import { keepingTapsSteady } from '../../core/ui/keeping-taps-steady';
import { awaited, unread } from '../../core/ui/state';
import '../../core/ui/chip-line.css';
import { API, dataOwner, loadTokens, read, whenUserLeaves } from '../../net';
import { erase } from '../../net/erase';
import { chineseShort } from '../languages';
import { keptTalks } from './kept-talks';
import { saveLostTalks } from './save-talk';
import { languagesOf, sessionsOf, whenTranslated, type TranslateSession } from './session';
import { openSession } from './session-sheet';

const FILTERS = [['all', '全部'], ['recent7', '近 7 天'], ['conversation', '对话'], ['listen', '同传'], ['text', '文本']] as const;
type Filter = (typeof FILTERS)[number][0];

const WEEK_MS = 7 * 86_400_000;
const LIMIT = 50;

/** Sessions deleted here, or being deleted. Their rows leave at once: the next tap is meant for the row below. */
const deleted = new Set<string>();

/** Draws the current screen. Requests of earlier screens end here too, such as a refused deletion, whose row comes back. */
let draw = () => {};

/** A filtered list of saved translations. It outlives its screen, which shows the last state at once. */
export class SessionList {
  failed = false;
  /** The service may have more sessions than it returns. */
  isCut = false;
  /** As it was read last; null while unknown. */
  private loaded: TranslateSession[] | null = null;
  private filter: Filter = 'all';
  private readonly loads = latest();

  /** `unfiltered`: how many sessions to load without a filter. */
  constructor(private readonly unfiltered = LIMIT) {
    whenUserLeaves(() => {
      this.loads.begin();
      this.loaded = null;
    });
  }

  /** Null while unknown. */
  get items(): TranslateSession[] | null {
    return this.loaded?.filter(({ id }) => !deleted.has(id)) ?? null;
  }

  get isFiltered(): boolean {
    return this.filter !== 'all';
  }

  /** Loads the list now and at each return, until the visit ends. `paint` draws the screen, with the rows in `.od-sessions`. */
  show(paint: () => void, { view, signal }: Visit): void {
    draw = () => keepingTapsSteady(view, '.od-sessions', '.od-r', () => keepingRowFocus(view, '.desk-rows li', paint));
    const look = () => {
      void this.load();
      void this.saveLost();
    };
    onReturn(look, signal);
    on('new-day', draw, signal);
    look();
  }

  private async saveLost(): Promise<void> {
    if (await saveLostTalks()) await this.load();
    else draw();
  }

  readonly load = async (): Promise<void> => {
    const isNewest = this.loads.begin();
    const kind = this.filter === 'all' || this.filter === 'recent7' ? undefined : this.filter;
    const since = this.filter === 'recent7' ? Date.now() - WEEK_MS : -Infinity;
    const address = API.translateSessionsOf(this.isFiltered ? LIMIT : this.unfiltered, kind);
    const reply = await read<{ items?: TranslateSession[] }>(address).catch(() => undefined);
    if (!isNewest()) return;
    if (reply) {
      this.loaded = sessionsOf(reply).filter((session) => timeOf(session) >= since);
      this.isCut = this.loaded.length >= LIMIT;
    }
    this.failed = !this.loaded;
    draw();
  };

  filters(): TemplateResult {
    const choose = (filter: Filter) => () => {
      this.filter = filter;
      this.loaded = null;
      this.failed = false;
      draw();
      void this.load();
    };
    return html`<div class="chip-line" role="group" aria-label="筛选">${FILTERS.map(([filter, name]) => {
      const on = filter === this.filter;
      return html`<button type="button" class="chip ${on ? 'accent' : ''}" aria-pressed=${on} @click=${choose(filter)}>${name}</button>`;
    })}</div>`;
  }

  rows(sessions: TranslateSession[]): TemplateResult {
    return html`<ul class="desk-rows">${repeat(sessions, ({ id }) => id, (session) => row(session, () => this.open(session)))}</ul>`;
  }

  /** The list needn't have the session. */
  open(session: TranslateSession): void {
    // The search may still find what was deleted a moment ago.
    if (deleted.has(session.id)) toast('已删除');
    else openSession(session, { changed: this.load, remove: () => void this.remove(session) });
  }

  private async remove({ id }: TranslateSession): Promise<void> {
    deleted.add(id);
    draw();
    const isGone = await erase(API.translateSession(id)).then(() => true, () => false);
    toast(isGone ? '已删除' : '删除失败，请重试');
    if (isGone) return void this.load();
    deleted.delete(id);
    draw();
  }
}

const KINDS: { [kind: string]: [name: string, icon: IconName] } = {
  conversation: ['对话', 'chat'],
  listen: ['同传', 'headset'],
  text: ['文本翻译', 'document'],
};

function row(session: TranslateSession, open: () => void): TemplateResult {
  const { kind, title, created_at, duration_sec, archived, record_id } = session;
  const [name, picture] = KINDS[kind] ?? KINDS.conversation!;
  const [source, target] = languagesOf(session).map(chineseShort);
  const isText = kind === 'text';
  const pair = `${source}${kind === 'conversation' ? '↔' : '→'}${target}`;
  const about = [whenTranslated(created_at), duration_sec ? fmtDur(duration_sec) : '', isText ? '文本' : '', pair];
  return html`<li><button type="button" class="desk-row od-r" @click=${open}>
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
