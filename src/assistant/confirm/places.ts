import { html, type TemplateResult } from 'lit-html';
import { decisionOn } from '../../core/drafts/stored-decisions';
import { draftOf } from '../../core/drafts/draft';
import { draftsOf, idOf, type ApprovalGroup } from './groups';

/** Where a draft stands on the screen. */
export interface Place {
  group: ApprovalGroup;
  /** Set once the draft no longer waits: the height of its card. */
  leftHeight?: number;
}

/**
 * The places of the drafts that wait, and of those that have left since the cards were drawn. What follows them would move under
 * the finger otherwise, and who taps "send" once more on a slow connection would send the next draft unread.
 */
export function placesAfter(before: Place[], waiting: ApprovalGroup[], heightOf: (place: number) => number | undefined): Place[] {
  const ids = new Set(waiting.flatMap(draftsOf).map(idOf));
  const places: Place[] = waiting.map((group) => ({ group }));
  before.forEach(({ group }, place) => {
    const leftHeight = heightOf(place);
    if (leftHeight && !draftsOf(group).some((draft) => ids.has(idOf(draft)))) places.splice(place, 0, { group, leftHeight });
  });
  return places;
}

const HANDLED = '已处理或已过期';
const OUTCOMES = { going: '处理中…', unknown: '处理中…', sent: '已确认 ✓', refused: '已撤回', gone: HANDLED };

/** Stands in the place of a draft that no longer waits. */
export function leftPlace(recordId: string, group: ApprovalGroup, height: number): TemplateResult {
  const { subject, to } = draftOf(group.approval);
  const decision = decisionOn(recordId, idOf(group));
  const outcome = !decision || decision.isGuess ? HANDLED : OUTCOMES[decision.state];
  return html`<p class="left" style="height: ${height}px"><b>${subject || to || group.approval.tool_name}</b>${outcome}</p>`;
}
