import { html, nothing, type TemplateResult } from 'lit-html';
import { $, focusHeading, icon, on, topButton, type Recording } from '../core';
import { player } from './player';

// A recording that goes on sounding after its screen has been left is stopped with one tap, wherever the user is.

const LABEL = '停止播放';

function stop(): void {
  player.pause();
  // The button goes with the sound.
  focusHeading($('main')!);
}

export function installStopSound(): void {
  const button = topButton({ id: 'kx-stop-sound', label: LABEL, icon: 'pause', open: stop });
  // The other buttons of the bar aren't there on every screen.
  $('.phone-topbar-actions')!.before(button);
  const show = () => (button.hidden = !player.playing);
  on('playback-changed', show);
  show();
}

/** In the head of another recording, which stands in place of the top bar. */
export function stopSound(shown: Recording | undefined): TemplateResult | typeof nothing {
  if (!player.playing || player.playing.id === shown?.id) return nothing;
  return html`<button type="button" class="icon-button act" aria-label=${LABEL} @click=${stop}>${icon('pause')}</button>`;
}
