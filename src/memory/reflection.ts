/*
 * Runs a reflection in a side sheet: the service puts questions, the user answers in one field,
 * and a closing card shows what was learned. openReflection keeps its state in local variables;
 * the handlers change these and then call paint, which draws the panel from them. Replies to the
 * start or to an answer, and the state found after a lost reply, go through take. Nothing can be
 * answered until start has obtained an id. Earlier reflections load separately, so a failure there
 * leaves the conversation untouched.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { announce, fmtWhen, icon, navigateTo, on } from '../core';
import { openSheet } from '../core/ui/sheet';
import { followNewest } from '../core/ui/follow-newest';
import { API, asText, listOf, newKey, read, send, type ServiceError } from '../net';
import { create } from '../net/create';
import type { Pattern } from './pattern';
import './reflection.css';
import './side-panel.css';
import { typed } from '../core/ui/typed';

interface Turn {
  role?: string;
  text?: string;
}

interface Reflection {
  id?: string;
  turns?: Turn[];
  next_question?: string;
  status?: string;
  finished?: boolean;
  derived_beliefs?: (string | { statement?: string; text?: string })[];
  preferences_created?: unknown[];
}

interface Past {
  seed_pattern?: { text?: string };
  completed_at?: string | number;
  updated_at?: string | number;
  created_at?: string | number;
}

const MOST_PAST = 6;

/**
 * Either mark is enough, since both fields are optional and a reply may carry one without the
 * other.
 */
const isOver = ({ finished, status }: Reflection) => finished === true || status === 'completed';

const answersIn = (turns?: Turn[]) => listOf(turns).filter(({ role }) => role === 'user');

/** A short written conversation about one of the user's patterns. The service asks questions, and decides when it ends. */
export function openReflection({ kind = 'pattern', text = '' }: Pick<Pattern, 'kind' | 'text'>): void {
  const seed = { kind, text };
  // The typed answer is stored for this pattern.
  const draft = `reflection ${kind} ${text}`;
  let id: string | undefined;
  /** True after a lost reply: the service may have received the answer. */
  let isUnsure = false;
  /** The idempotency key of the answer to the current question. */
  let key = newKey();
  let turns: Turn[] = [];
  let waiting = '';
  let trouble: TemplateResult | string = '';
  let end: Reflection | undefined;
  let past: TemplateResult | TemplateResult[] = html`<p>加载中…</p>`;

  const panel = openSheet({ title: '让我反思', sub: html`关于：${text}<small class="kind">${kind}</small>`, name: 'side-panel' });
  panel.element.id = 'kx-refl-drawer';
  /** Keeps the question visible when the keyboard opens. */
  let follow: (() => void) | undefined;
  const field = () => panel.element.querySelector<HTMLTextAreaElement>('#kx-refl-input')!;

  const paint = () => {
    if (panel.signal.aborted) return;
    // Before the id arrives, the field stays enabled although a wait is shown, so the user can
    // already write; submitting then only repaints. Once the conversation runs, a wait locks the
    // field and empties it, because the answer is displayed among the turns.
    const isBusy = id !== undefined && waiting !== '';
    panel.update(html`
      <div id="kx-refl-stream" role="group" aria-label="对话">
        ${turns.map(({ role, text }) => html`<p class=${role === 'user' ? 'mine' : 'coach'}>${text}</p>`)}
        ${waiting ? html`<p class="wait">${waiting}</p>` : nothing}
        ${trouble ? html`<div class="failure" role="alert">${trouble}</div>` : nothing}
        ${end ? finished(end, panel.close) : nothing}
      </div>
      <form @submit=${answer}>
        <textarea class="field" id="kx-refl-input" rows="2" aria-label="你的回答" placeholder="慢慢想，写下你的回答…"
          .value=${live(isBusy || end ? '' : typed.text(draft))}
          ?disabled=${isBusy || end !== undefined}
          @input=${typed.keep(draft)}></textarea>
        <button type="button" class="button quiet" id="kx-refl-abandon" ?disabled=${end !== undefined} @click=${abandon}>放弃</button>
        <button class="button primary" id="kx-refl-answer" ?disabled=${isBusy || end !== undefined}>回答</button>
      </form>
      <details><summary>过往反思（点击展开）</summary><div id="kx-refl-history-list">${past}</div></details>`);
    // The stream element exists only after the first update, so the follower is created here and
    // kept for later paints.
    follow ??= followNewest(panel.element.querySelector<HTMLElement>('#kx-refl-stream')!);
    follow();
  };

  on('sent-elsewhere', paint, panel.signal);

  // A reply without turns leaves the local ones in place, including the answer that was just
  // added. With a question and an answer in the list, a new next_question makes it three turns; if
  // the service's own turns already end with that question, nothing is appended.
  const take = (reply: Reflection) => {
    const { next_question: next } = reply;
    turns = reply.turns ? listOf(reply.turns) : turns;
    // Only an immediate repetition is skipped: the same question may come again later.
    if (next && turns.at(-1)?.text !== next) turns = [...turns, { role: 'agent', text: next }];
    if (next && !panel.signal.aborted) announce(next);
    if (isOver(reply)) end = reply;
  };

  // Also serves the retry buttons, hence the reset of the earlier trouble. A reply without an id
  // counts as a failure, because the later calls address the reflection by it.
  const start = async () => {
    [waiting, trouble] = ['教练正在准备第一问…', ''];
    paint();
    try {
      const reply = await create<Reflection>(API.reflectionStart, { seed_pattern: seed }, { signal: panel.signal });
      id = asText(reply.id) || undefined;
      if (!id) throw new Error('a reflection without an id');
      take(reply);
    } catch {
      trouble = html`反思加载失败，请重试 <button type="button" class="button" @click=${start}>重试</button>`;
    }
    waiting = '';
    paint();
  };

  /** The service's state of the conversation, if it has received the last answer. Sent again, that would answer the next question. */
  const heardBefore = async (heard: Turn[]): Promise<Reflection | undefined> => {
    if (!isUnsure) return undefined;
    const own = async (status?: string) =>
      listOf((await read<{ reflections?: Reflection[] }>(API.reflectionList(status))).reflections, { texts: ['id'] }).find((one) => one.id === id);
    // A failure here rejects, so answer reports trouble instead of posting the text again while
    // the outcome is unknown. A failed read of the open reflections below counts as "not found",
    // and the answer is then posted under the same key.
    const ended = await own('completed');
    // The added mark makes take end the conversation, whatever the list entry itself says.
    if (ended) return { ...ended, finished: true };
    const open = await own().catch(() => undefined);
    // If two answers were known and the reply to the third got lost, the service lists three: 3 >
    // 2, so its state is taken and nothing is posted. If it lists two, the third never arrived and
    // is sent.
    return answersIn(open?.turns).length > answersIn(heard).length ? open : undefined;
  };

  const answer = async (event: Event) => {
    event.preventDefault();
    const said = typed.text(draft).trim();
    if (!said) return field().focus();
    if (id === undefined) {
      if (!waiting) trouble = html`反思未启动，请重试 <button type="button" class="button" @click=${start}>重试</button>`;
      return paint();
    }
    // Restored if sending fails. heardBefore also needs the turns without the answer that is being
    // sent, or its comparison would be off by one.
    const before = turns;
    turns = [...turns, { role: 'user', text: said }];
    [waiting, trouble] = ['教练正在思考下一问…', ''];
    paint();
    try {
      const heard = await heardBefore(before);
      // The key is renewed only after a success, so a repeated attempt at the same question
      // carries the same one.
      take(heard ?? (await send<Reflection>('POST', API.reflectionAnswer(id), { user_answer: said }, { key })));
      isUnsure = false;
      key = newKey();
      // Text typed in the meantime doesn't answer a question yet.
      const isAnswered = !heard || end || answersIn(turns).at(-1)?.text === said;
      // A closed panel starts a new conversation when it is reopened. The text may be useful there.
      if (isAnswered && !panel.signal.aborted) typed.forget(draft);
    } catch (error) {
      // A later refusal doesn't remove the doubt, because it says nothing about the attempt before
      // it. Only a success does.
      isUnsure ||= !(error as ServiceError).isRefusal;
      // The answer is still in the field.
      turns = before;
      trouble = '本轮回答上传失败，可继续重试';
    }
    waiting = '';
    paint();
    // Focus moves after the paint: only then is the field enabled again, or the closing card there
    // to receive it.
    if (!panel.signal.aborted) (end ? panel.element.querySelector<HTMLElement>('.end')! : field()).focus();
  };

  // Unlike merely closing the panel, this drops the draft and tells the service. Nobody waits for
  // that request, and its failure is ignored because the panel is already gone.
  const abandon = () => {
    panel.close();
    typed.forget(draft);
    if (id !== undefined) void send('POST', API.reflectionAbandon(id)).catch(() => undefined);
  };

  const loadPast = async () => {
    try {
      const { reflections } = await read<{ reflections?: Past[] }>(API.reflectionList('completed'), { signal: panel.signal });
      const shown = listOf(reflections).slice(0, MOST_PAST);
      past = shown.length
        ? shown.map(
            ({ seed_pattern, completed_at, updated_at, created_at }) =>
              html`<p>${seed_pattern?.text}<small>${fmtWhen(completed_at ?? updated_at ?? created_at)}</small></p>`,
          )
        : html`<p>还没有完成过反思</p>`;
    } catch {
      past = html`<p>历史加载失败</p>`;
    }
    paint();
  };

  void start();
  void loadPast();
}

/**
 * Absent lists default to empty, which hides their paragraphs; with neither, the heading and the
 * close button remain. A belief is plain text or an object, whose statement is preferred to its
 * text.
 */
function finished({ derived_beliefs: beliefs = [], preferences_created: written = [] }: Reflection, close: () => void): TemplateResult {
  const showPreferences = () => {
    close();
    navigateTo('preferences', 'all');
  };
  return html`<section class="card end" tabindex="-1">
    <h3>反思结束</h3>
    ${beliefs.length
      ? html`<p>
          已学到 ${beliefs.length} 条信念
        </p><ul>${beliefs.map((belief) => html`<li>
          ${typeof belief === 'string' ? belief : (belief.statement ?? belief.text)}
        </li>`)}</ul>`
      : nothing}
    ${written.length ? html`<p>已写入"我的偏好"屏 ${written.length} 条 · <button type="button" class="link" @click=${showPreferences}>去看看</button></p>` : nothing}
    <button type="button" class="button primary wide" @click=${close}>${icon('check')}关闭</button>
  </section>`;
}
