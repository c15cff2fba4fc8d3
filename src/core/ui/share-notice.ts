/*
 * Opens a notice whose single button opens the home page in a new tab and then closes the notice.
 * Its layer keeps it open when the screen beneath changes.
 */
import { html, render } from 'lit-html';
import { HOME_PAGE } from '../../net';
import { $ } from '../dom';
import { icon } from './icons';
import { LAYER, openOverlay } from './overlay';

/** Tells visitors of an old shared link that sharing was discontinued. */
export function showShareNotice(): void {
  // The sign-in screen has its own message.
  if ($('#kx-entry-gate')) return;
  const { element, close } = openOverlay({ name: 'share-gone', layer: LAYER.notice, label: '该分享链接已停止服务' });
  element.classList.add('kx-sg-mask');
  const learnMore = () => {
    // The origin is used only if `HOME_PAGE` is relative; `searchParams` keeps parameters it
    // already has.
    const home = new URL(HOME_PAGE, location.origin);
    home.searchParams.set('from', 'share_gone');
    window.open(home, '_blank', 'noopener');
    close();
  };
  render(
    html`<div class="dialog state kx-sg-panel">
      ${icon('unlinked')}
      <h2 class="kx-sg-title">该分享链接已停止服务</h2>
      <p class="kx-sg-desc">Odalen 已调整纪要分享方式，<br />请联系分享者重新导出文件发给你。</p>
      <button type="button" class="button primary wide kx-sg-btn" @click=${learnMore}>了解 Odalen</button>
    </div>`,
    element,
  );
}
