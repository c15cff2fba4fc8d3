import { html, type TemplateResult } from 'lit-html';
import { groups, load, shown } from './approvals';
import { draftsOf, type PendingDraft } from './groups';
import { approvalCard } from './screen';

/**
 * The card of one draft, outside the confirm screen: exactly the text that it shows is approved. Undefined while its
 * recording's drafts are read (by `load`), and once it is decided on.
 */
export function oneDraft(recordId: string, isIt: (draft: PendingDraft) => boolean): TemplateResult | undefined {
  if (shown.recordId !== recordId) return undefined;
  if (shown.state === 'failed') {
    const retry = () => void load(recordId);
    return html`<p class="state">加载确认项失败<button type="button" class="button" @click=${retry}>重试</button></p>`;
  }
  const group = groups().find((one) => draftsOf(one).some(isIt));
  return group && html`<div class="phone-confirm-card">${approvalCard(group)}</div>`;
}
