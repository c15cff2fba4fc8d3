/*
 * Shows the summary of a finished talk while the talk is saved and archived. One state drives the
 * screen: `save` sets it and paints before and after each attempt, and from it `paint` picks
 * headline, notes and buttons. A failed attempt can be repeated by button, and repeats itself when
 * the user returns.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { fmtWhen, focusHeading, icon, navigateTo, toast } from '../../core';
import { onReturn } from '../../core/moments/on-return';
import { screenHead } from '../../core/ui/screen-head';
import { leaveForMinutes } from './archive';
import './end-screen.css';
import type { OwnTalk } from './kept-talks';
import { saveTalk } from './save-talk';
import type { SessionDraft } from './session';

/**
 * What the caller supplies for the summary. It stays the same through all attempts.
 */
export interface EndTexts {
  title: string;
  /** The headline until the talk is archived. */
  done: string;
  about: string;
  figures: [value: string, caption: string][];
  excerpt: TemplateResult;
}

/** Saves and archives a talk, and shows its summary. After a failure, the user can try again. */
export async function showEnd(
  view: HTMLElement,
  talk: OwnTalk,
  draft: SessionDraft,
  texts: EndTexts,
  signal: AbortSignal,
): Promise<void> {
  let state: 'working' | 'archived' | 'failed' = 'working';
  let recordId: string | undefined;
  const root = document.documentElement;
  root.classList.add('od-talk-over');
  signal.addEventListener('abort', () => root.classList.remove('od-talk-over'));

  async function save(): Promise<void> {
    state = 'working';
    paint();
    try {
      // An undefined id means that the session was saved but archiving failed. `archiveSession`
      // has then shown its own message, so only a thrown error needs one here.
      recordId = await saveTalk(talk, draft);
    } catch {
      toast('会话未落库（可能未登录）');
    }
    state = recordId ? 'archived' : 'failed';
    paint();
  }

  const leave = () => {
    // While the state is 'working', leaving needs no message: the attempt goes on without the
    // screen.
    if (state === 'failed') toast('已保留在本机，稍后自动存档 · 见 翻译记录');
    navigateTo('talk');
  };
  // `recordId!` holds, because the state becomes 'archived' only with an id.
  const buttons = () => ({
    working: html`<button type="button" class="button primary wide" disabled>存档中…</button>`,
    archived: html`<button type="button" class="button primary wide" @click=${() => leaveForMinutes(recordId!)}>查看纪要</button>`,
    failed: html`<button type="button" class="button primary wide" @click=${save}>保存存档</button>
      <button type="button" class="button quiet wide" @click=${leave}>暂不保存</button>`,
  });
  const paint = () => {
    // Saving isn't stopped by leaving, so its last `paint` may come when the view shows something
    // else.
    if (signal.aborted) return;
    const archived = state === 'archived';
    render(
      html`<div class="od-scr od-end">
        ${screenHead({ title: texts.title, sub: fmtWhen(Date.now()), back: leave, closes: true })}
        <div class="od-scroll">
          <div class="od-done">${state === 'working' ? html`<span class="od-spin"></span>` : icon('check')}
            <strong>${archived ? '已自动存档' : texts.done}</strong><span>${texts.about}${archived ? ' · 见 翻译记录' : ''}</span></div>
          <dl class="od-stats">${texts.figures.map(
            ([value, caption]) => html`<div class="card"><dt>${caption}</dt><dd>${value}</dd></div>`,
          )}</dl>
          ${state === 'failed'
            ? nothing
            : html`<p class="od-enrich ${state}"><span class="od-spin"></span>双语纪要生成中 · 摘要 / 决策 / 待办自动提取，完成后消息中心通知</p>`}
          <div class="card">${texts.excerpt}</div>
        </div>
        <div class="od-end-acts">
          ${buttons()[state]}
        </div>
      </div>`,
      view,
    );
  };
  // Only after a failure: during 'working' a second attempt would run beside the first.
  onReturn(() => state === 'failed' && save(), signal);
  // Must stay below `buttons` and `paint`, which `save` uses at once. It isn't awaited here, so
  // that the heading is already drawn when the focus moves to it.
  const saving = save();
  // The focused control of the talk screen may be gone.
  if (document.activeElement === document.body) focusHeading(view);
  // Waits for the first attempt only, not for later ones.
  await saving;
}
