/*
 * Opens a sheet for one commitment, where the user can settle it, look at its evidence, or handle
 * a drafted follow-up message. The action buttons that send something share one busy state, so a
 * single action runs at a time, and each ends with a toast and a call to `changed`. The sheet is
 * repainted from local variables, and a draft that arrives while it is open is added once.
 */
import { html, nothing } from 'lit-html';
import { briefing, type Initiative } from '../assistant';
import { $, on, toast } from '../core';
import { noteUnasked } from '../core/ui/double-tap';
import { openSheet } from '../core/ui/sheet';
import { API, listOf, send } from '../net';
import type { Commitment, Group } from './commitments';
import { dueWords } from './due';
import { openEvidence } from './evidence';
import { adopt, channelName, dismiss, followUpKey, followUpText, failureOf, isAbout, scan } from './follow-up';
import { typed } from '../core/ui/typed';

/** The actions for one commitment. The sheet stays open until one of them has succeeded. */
export function openCommitment(commitment: Commitment, group: Group, draftNow: () => Initiative | undefined, changed: () => void): void {
  const { id, person_name, content = '', due, status, made_at_record, evidence } = commitment;
  // The recording in which the promise was made comes first, and duplicates and missing ids drop
  // out: 'r1' with evidence 'r1' and 'r2' gives two records.
  const records = [...new Set([made_at_record, ...listOf(evidence, { texts: ['record_id'] }).map(({ record_id }) => record_id)])].filter(Boolean);
  // Fixed when the sheet opens, so the button keeps its meaning in the last repaint, after
  // `settle` has changed the status.
  const isKept = group === 'fulfilled' || status === 'fulfilled';
  /** The busy button and its text. */
  let busy: [label: string, text: string] | undefined;

  // `work` resolves to a failure text, or to undefined on success. It must not reject, or `busy`
  // would stay set and block the other actions.
  const button = (label: string, look: string, busyText: string, work: () => Promise<string | undefined>, done: string) => {
    const act = async () => {
      // The buttons are only marked with aria-disabled and still receive clicks, so this check is
      // what stops a second action.
      if (busy) return;
      busy = [label, busyText];
      paint();
      const failure = await work();
      busy = undefined;
      paint();
      toast(failure ?? done);
      if (!failure) sheet.close();
      // After a failure too, because only the reply may have been lost.
      changed();
    };
    return html`<button
      type="button"
      class="button wide ${look}"
      aria-disabled=${busy !== undefined}
      @click=${act}
    >
      ${busy?.[0] === label ? busy[1] : label}
    </button>`;
  };

  const settle = async () => {
    if (!id) return '无法定位该承诺';
    // A kept promise is reopened, any other is marked as fulfilled.
    const failure = await failureOf(send('POST', isKept ? API.commitmentReaffirm(id) : API.commitmentFulfill(id)));
    // The new status holds even if the list can't be read again.
    if (!failure) commitment.status = isKept ? 'reaffirmed' : 'fulfilled';
    return failure;
  };

  /** Succeeds only if the service has really drafted a message for this commitment. */
  const draft = async () => {
    const failure = await scan();
    if (failure || !(await briefing.refreshInitiatives())) return failure;
    const isThere = briefing.now?.inits.some((initiative) => isAbout(id, initiative));
    return isThere ? undefined : '还没有新的跟进草稿，请稍后再看';
  };

  const showEvidence = () => {
    sheet.close();
    openEvidence({ text: content, evidence_record_ids: records as string[] }, `${person_name ?? ''} · 承诺`);
  };

  let drafted = draftNow();
  // The default is read at each call, so a plain `paint()` picks up a draft found later. With a
  // draft, adopting it becomes the primary button and settling loses that look. The text field is
  // locked while an action runs.
  const paint = (followUp = drafted) =>
    sheet.update(html`<div class="promise-sheet">
      <p class="said">${content}</p>
      ${followUp
        ? html`<label class="drafted">AI 已起草跟进${followUp.suggested_channel ? `（建议 ${channelName(followUp.suggested_channel)}）` : ''}
          <textarea
            class="field"
            id="kx-cm-fu-ta"
            rows="5"
            .value=${followUpText(followUp)}
            ?disabled=${busy !== undefined}
            @input=${typed.keep(followUpKey(followUp))}
          ></textarea>
          </label>`
        : nothing}
      <button type="button" class="button wide" @click=${showEvidence}>查看证据 · ${records.length} 段录音</button>
      ${isKept
        ? button('顺延 · 重新跟进', followUp ? '' : 'primary', '处理中…', settle, '已顺延，重新跟进')
        : button('标记完成', followUp ? '' : 'primary', '处理中…', settle, '已标记完成')}
      ${followUp
        ? html`${button('采用跟进 · 复制并标已发', 'primary', '处理中…', () => adopt(followUp), '跟进已复制，标记已发')}
            ${button('忽略此跟进', 'quiet', '处理中…', () => dismiss(followUp), '已忽略该跟进')}`
        : button('催办 · 生成跟进草稿', 'quiet', '生成中…', draft, '已生成跟进草稿，见下方「智能跟进」')}
    </div>`);

  const sub = [person_name || '—', isKept ? '' : dueWords(due)].filter(Boolean).join(' · ');
  // Must come before the first paint, which draws into this sheet.
  const sheet = openSheet({ title: '承诺跟进', icon: 'clock', sub });
  paint();
  // Its draft may have been read only after the tap on the commitment.
  on('briefing-changed', () => {
    // The assignment is reached only when idle and without a draft. So the buttons don't change
    // during an action, and a draft already on show isn't replaced by a later one.
    if (busy || drafted || !(drafted = draftNow())) return;
    paint();
    // 忽略此跟进 lies where 催办 was.
    noteUnasked($('.promise-sheet', sheet.element)!);
  }, sheet.signal);
}
