/*
 * Draws a dialog that names the new versions of the privacy policy and the terms, with links to
 * both. Only the confirming button records the acceptance; the other one just closes the dialog.
 */
import { html, render } from 'lit-html';
import { icon, LAYER, openOverlay } from '../core';
import { noteUnasked } from '../core/ui/double-tap';
import { LEGAL_DOCUMENTS, type LegalKind } from './documents';
import { acceptLegal, LEGAL_VERSIONS } from './versions';

/** Informs a signed-in user about changed documents. "稍后查看" shows the notice again at the next start. */
export function showLegalNotice(): void {
  // The id set below marks an open notice, so a repeated call doesn't stack a second one.
  if (document.getElementById('od-legal-notice')) return;
  const { element, close } = openOverlay({ name: 'legal-notice', layer: LAYER.gate, label: '条款有更新', dismissible: false });
  element.id = 'od-legal-notice';
  noteUnasked(element);
  const page = (kind: LegalKind) => {
    // The address uses the file name, not the kind. The page opens in a new window, so the notice
    // stays open behind it.
    const [name, title] = LEGAL_DOCUMENTS[kind];
    return html`<a href=${`/odalen/legal/${name}`} target="_blank" rel="noopener">《${title}》</a>`;
  };
  // `close` alone would leave the new versions unaccepted.
  const acknowledge = () => {
    acceptLegal();
    close();
  };
  render(
    html`<div class="dialog">
      <h2>${icon('shield')}条款有更新</h2>
      <p class="kx-cfm-b">我们更新了${page('privacy')}（v${LEGAL_VERSIONS.privacy}）与${page('terms')}（v${LEGAL_VERSIONS.terms}）。本次主要变更：<strong
          >明确个人信息不出境</strong
        >、新增敏感个人信息专节与适用法律条款、补充第三方 SDK 逐项说明与您的转移权。</p>
      <p class="dialog-note">${icon('lock')}本次更新不新增任何权限或数据收集</p>
      <div class="kx-cfm-btns">
        <button type="button" class="button" id="od-legal-later" @click=${close}>稍后查看</button>
        <button type="button" class="button primary" id="od-legal-ok" @click=${acknowledge}>我已知悉</button>
      </div>
    </div>`,
    element,
  );
}
