import { html, nothing, type TemplateResult } from 'lit-html';
import { $, focusHeading, icon, on, topButton, type Recording } from '../core';
import { player } from './player';

// Playback continues after its screen has been left. A button on every screen stops it.

const LABEL = '停止播放';

function stop(): void {
  player.pause();
  player.leave();
  // The focused button disappears.
  focusHeading($('main')!);
}

export function installStopSound(): void {
  const button = topButton({ id: 'kx-stop-sound', label: LABEL, icon: 'pause', open: stop });
  // The other buttons of the bar are missing on some screens.
  $('.phone-topbar-actions')!.before(button);
  const show = () => (button.hidden = !player.playing);
  on('playback-changed', show);
  show();
}

/** The same button for the head of another recording, which covers the top bar. */
export function stopSound(shown: Recording | undefined): TemplateResult | typeof nothing {
  if (!player.playing || player.playing.id === shown?.id) return nothing;
  return html`<button type="button" class="icon-button act" aria-label=${LABEL} @click=${stop}>${icon('pause')}</button>`;
}
