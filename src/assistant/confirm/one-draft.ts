import { html, type TemplateResult } from 'lit-html';
import { goneDrafts, groups, load, shown } from './approvals';
import { draftsOf, idOf } from './groups';
import { approvalCard, goneCard } from './screen';

/**
 * The card of one draft, outside the confirm screen: exactly the text that it shows is approved. Undefined while its
 * recording's drafts are read (by `load`), and once it is decided on, unless the user's own text is left to copy.
 */
export function oneDraft(recordId: string, isIt: (id: string) => boolean): TemplateResult | undefined {
  if (shown.recordId !== recordId) return undefined;
  if (shown.state === 'failed') {
    const retry = () => void load(recordId);
    return html`<p class="state">加载确认项失败<button type="button" class="button" @click=${retry}>重试</button></p>`;
  }
  const group = groups().find((one) => draftsOf(one).some((draft) => isIt(idOf(draft))));
  const gone = goneDrafts().find(({ id }) => isIt(id));
  const card = group ? approvalCard(group) : gone && goneCard(gone);
  return card && html`<div class="phone-confirm-card">${card}</div>`;
}
