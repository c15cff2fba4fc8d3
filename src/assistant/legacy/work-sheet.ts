/*
 * Runs a streamed request in a sheet: each event is folded into the state, and the content is
 * drawn anew from it. The signal belongs to the user, not to the sheet, so the stream is read on
 * after the sheet is closed.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { emit, toast, type IconName } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { userSignal } from '../../net';
import { StreamRefused, streamEvents, type StreamEvent } from '../../net/event-stream';
import { reasonOf } from '../runs/reason';

interface Work<State> {
  title: string;
  icon: IconName;
  address: string;
  request: object;
  begin: State;
  /**
   * Must return a new state rather than change the given one: a state other than `begin` is the
   * sign that the run has begun.
   */
  fold: (state: State, event: StreamEvent) => State;
  /** `close` closes the sheet. */
  content: (state: State, isRunning: boolean, close: () => void) => TemplateResult;
  hasFailed: (state: State) => boolean;
}

/** Follows a run in a sheet. Closing the sheet doesn't stop the run. Resolves with undefined when the connection broke off. */
export async function workInSheet<State>(work: Work<State>): Promise<State | undefined> {
  const { title, icon, address, request, begin, fold, content, hasFailed } = work;
  const signal = userSignal();
  let state = begin;
  const sheet = openSheet({ title, icon, sub: '流式', name: 'work-sheet' }, nothing);
  const shown = (isRunning: boolean) => content(state, isRunning, sheet.close);
  sheet.update(shown(true));
  try {
    for await (const event of streamEvents(address, request, { signal })) {
      state = fold(state, event);
      sheet.update(shown(true));
    }
  } catch (error) {
    // The user has left, so the sheet closes without a message.
    if (signal.aborted) return sheet.close(), undefined;
    const hasBegun = state !== begin;
    const isRefused = error instanceof StreamRefused;
    // After a lost connection, the run may have begun or not.
    const problem = hasBegun
      ? '连接中断，AI 仍在处理，结果会出现在「AI 任务记录」'
      : `启动失败: ${reasonOf(error)}${isRefused ? '' : '。重试前请先看「AI 任务记录」，AI 可能已经开始'}`;
    sheet.update(html`<p class="kx-run-problem" role="alert">${problem}</p>${hasBegun ? shown(false) : nothing}`, { sub: '失败' });
    toast(problem);
    return undefined;
  }
  // A run that reports failure still ends here and returns its state; undefined is left for a
  // broken stream or a user who left.
  sheet.update(shown(false), { sub: hasFailed(state) ? '出错' : '完成' });
  emit('drafts-changed');
  return state;
}
