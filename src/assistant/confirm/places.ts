import { html, type TemplateResult } from 'lit-html';
import { decisionOn } from '../../core/drafts/stored-decisions';
import { draftOf } from '../../core/drafts/draft';
import { draftsOf, idOf, type ApprovalGroup } from './groups';

/** Where a draft stands on the screen. */
export interface Place {
  group: ApprovalGroup;
  /** Set once the draft no longer waits: the height of its card, and the text that the user has decided on. */
  left?: { height: number; text?: string };
}

/**
 * The places of the drafts that wait, and of those that have left since the cards were drawn. What follows them would move under
 * the finger otherwise, and who taps "send" once more on a slow connection would send the next draft unread.
 */
export function placesAfter(before: Place[], waiting: ApprovalGroup[], cards: ArrayLike<HTMLElement>): Place[] {
  const ids = new Set(waiting.flatMap(draftsOf).map(idOf));
  const places: Place[] = waiting.map((group) => ({ group }));
  before.forEach(({ group, left }, place) => {
    const card = cards[place];
    if (!card || draftsOf(group).some((draft) => ids.has(idOf(draft)))) return;
    // While a decision is being sent, its text is read-only. Another text may not be the one that was sent.
    const text = left ? left.text : card.querySelector<HTMLTextAreaElement>('textarea:read-only')?.value;
    places.splice(place, 0, { group, left: { height: card.offsetHeight, text } });
  });
  return places;
}

const HANDLED = '已处理或已过期';
const OUTCOMES = { going: '处理中…', unknown: '处理中…', sent: '已确认 ✓', refused: '已撤回', gone: HANDLED };

/** Stands in the place of a draft that no longer waits. */
export function leftPlace(recordId: string, group: ApprovalGroup, { height, text }: NonNullable<Place['left']>): TemplateResult {
  const { subject, to } = draftOf(group.approval);
  const decision = decisionOn(recordId, idOf(group));
  const outcome = !decision || decision.isGuess ? HANDLED : OUTCOMES[decision.state];
  return html`<div class="left" style="min-height: ${height}px">
    <b>${subject || to || group.approval.tool_name}</b>
    <p class="text">${text}</p>
    <p class="outcome">${outcome}</p>
  </div>`;
}
