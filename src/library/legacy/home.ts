import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, iconInText, latest, navigateTo, on, openRecord, parseTime, type Visit } from '../../core';
import { linesOf } from '../../core/legacy/digest';
import { keepDrawn } from '../../core/legacy/drawn';
import { riskOf } from '../../core/legacy/risk';
import { isOpenTodo, type Todo } from '../../core/todos';
import { API, read } from '../../net';
import { plugin, type UpdateInfo } from '../../shell';
import { allTodos, refreshTodos, todoCount } from './all-todos';
import { deck } from './deck';
import './home.css';

// Blocks above the list of recordings: an app update, the most urgent todos, and this week's insights.

const SHOWN = 3;

/**
 * The two words are states without lines; an empty array means that the digest was read but held
 * nothing.
 */
type Insights = string[] | 'loading' | 'failed';

export function enter(visit: Visit): void {
  let insights: Insights = 'loading';
  let update: UpdateInfo | undefined;
  const draw = keepDrawn(visit, () => html`${updateBanner(update)} ${todosBlock()} ${memoryBlock(insights)}`, 'todos-changed');
  const reading = latest();
  const refresh = async () => {
    refreshTodos();
    const isNewest = reading.begin();
    const found = await readInsights().catch(() => 'failed' as const);
    // If another refresh has begun meanwhile, this result is dropped, so a slow older answer can't
    // replace a newer one.
    if (!isNewest()) return;
    insights = found;
    draw();
  };
  // An event with an id concerns a single recording and isn't worth another request; one without
  // an id concerns the whole list.
  on('records-changed', ({ id }) => id || void refresh(), visit.signal);
  void refresh();
  void checkUpdate().then((info) => {
    update = info;
    draw();
  });
}

/**
 * Asked once per visit. A shell that rejects the question is treated like one without an update.
 */
async function checkUpdate(): Promise<UpdateInfo | undefined> {
  const info = await plugin('KestroNative').ask('checkUpdate').catch(() => undefined);
  return info?.needsUpdate ? info : undefined;
}

function updateBanner(info: UpdateInfo | undefined): TemplateResult | typeof nothing {
  if (!info) return nothing;
  return html`<button type="button" class="card" id="kx-home-update" @click=${() => window.__kxOtaRunCheck()}>
    ${icon('retry')}
    <span class="body"><b class="ttl">发现新版本</b><small class="sub">${info.latest || info.versionName || ''}</small></span>
    ${icon('forward')}
  </button>`;
}

interface Block {
  id: string;
  title: string;
  count: string;
  pages: TemplateResult[];
  /** Shown if there are no pages. */
  note: string;
  /**
   * The button appears only above zero pages; an empty block shows just its note.
   */
  more?: { text: string; view: string };
}

const block = ({ id, title, count, pages, note, more }: Block) => html`<section class="card kx-home-sec" id=${id}>
  <h2 class="head">${title}<span class="cnt">${count}</span></h2>
  ${pages.length ? deck(pages) : html`<p class="empty">${note}</p>`}
  ${pages.length && more
    ? html`<button type="button" class="more" @click=${() => navigateTo(more.view)}>${more.text}${iconInText('forward')}</button>`
    : nothing}
</section>`;

const timeOf = ({ created_at }: Todo) => parseTime(created_at)?.getTime() ?? 0;

/** Todos that need a confirmation, else all. Sorted by risk, then newest first. */
export function mostUrgent(all: Todo[]): Todo[] {
  const urgent = all.filter((todo) => riskOf(todo) !== 'L0');
  // The copy protects the caller's array, because `sort` works in place. Levels are compared as
  // text in reverse, so L2 precedes L1; the dates decide between equal levels.
  return (urgent.length ? urgent : [...all])
    .sort((one, other) => riskOf(other).localeCompare(riskOf(one)) || timeOf(other) - timeOf(one))
    .slice(0, SHOWN);
}

function todosBlock(): TemplateResult {
  const total = todoCount();
  const shown = mostUrgent(allTodos().filter(isOpenTodo));
  return block({
    id: 'kx-home-todo',
    title: '高风险待办',
    count: `共 ${total} 条`,
    pages: shown.map((todo) => html`<button
      type="button"
      class="row"
      data-rec-id=${todo.record_id ?? nothing}
      @click=${() => openRecord(todo.record_id)}
    >
      <span class="chip ${riskOf(todo) === 'L2' ? 'danger' : 'warn'}">${riskOf(todo)}</span>
      <span class="body"><span class="ttl">${todo.title || todo.content || '(未命名待办)'}</span><small class="src">${todo.record_title || '录音'}</small></span>
    </button>`),
    note: '还没有抽取出的待办',
    more: total > shown.length ? { text: `查看全部 ${total} 条待办`, view: 'agent' } : undefined,
  });
}

/**
 * A failed request rejects here, and `refresh` turns that into 'failed'.
 */
async function readInsights(): Promise<string[]> {
  const { digest_html } = await read<{ digest_html?: string }>(API.aggDigest);
  return linesOf(digest_html).slice(0, SHOWN);
}

/**
 * Each state word selects its own count and note. Lines fall through to the right of `??`: two
 * lines give '2 条'.
 */
function memoryBlock(insights: Insights): TemplateResult {
  const lines = typeof insights === 'string' ? [] : insights;
  return block({
    id: 'kx-home-memory',
    title: '本周记忆精华',
    count: { loading: '…', failed: '—' }[insights as string] ?? `${lines.length} 条`,
    pages: lines.map((line) => html`<p class="kx-home-insight">${line}</p>`),
    note: { loading: '加载中…', failed: '记忆加载失败' }[insights as string] ?? '本周还没有可沉淀的内容',
    more: { text: '查看完整记忆', view: 'memory' },
  });
}
