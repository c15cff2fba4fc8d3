/*
 * Adds two spans to the top bar once, then repaints their contents whenever a view is entered or
 * the card changes. Outside the 'rec' view both are rendered empty but stay in place, so the next
 * paint can fill them again. The bar, its brand and its sub line must exist before the install.
 */
import { html, nothing, render } from 'lit-html';
import { $, activeView, icon, on } from '../core';
import { UNNAMED } from './actions';
import { openDevicePage } from './entry';
import { card } from './state';
import './top-entry.css';

/** The card in the top bar of the list of recordings: an icon in place of the logo, and the card's name beside the title. */
export function installTopEntry(): void {
  const bar = $('.phone-topbar')!;
  const picture = document.createElement('span');
  const line = document.createElement('span');
  picture.className = line.className = 'kx-pen-top';
  $('.brand', bar)!.after(picture);
  $('.sub', bar)!.after(line);

  const paint = () => {
    const shown = activeView() === 'rec';
    bar.classList.toggle('kx-pen-topon', shown);
    render(shown ? thumbnail() : nothing, picture);
    render(shown ? besideTitle() : nothing, line);
  };
  on('view-entered', paint);
  on('card-changed', paint);
  // The events report later changes, so the first state has to be painted here.
  paint();
}

const thumbnail = () => html`<button
  type="button"
  id="kx-pen-thumb"
  class="kx-pen-thumb"
  aria-label="录音卡片"
  data-paired=${card().paired ? 1 : 0}
  data-on=${card().paired && card().state === 'ready' ? 1 : 0}
  @click=${() => openDevicePage()}
>${icon('recorder')}</button>`;

function besideTitle() {
  const { paired, realtimeName, state } = card();
  if (!paired) {
    return html`<button type="button" id="kx-pen-add" class="kx-pen-add" aria-label="添加录音卡片"
      @click=${() => openDevicePage({ autoScan: true })}>＋ 设备</button>`;
  }
  // A live recording wins over the connection: with realtimeName set, the text says so even if
  // state isn't 'ready'.
  const condition = realtimeName ? '· 录制中' : state === 'ready' ? '' : '· 未连接';
  const name = html`<b>${paired.name || UNNAMED}</b>`;
  return html`<span id="kx-pen-topsub" class="kx-pen-topsub">${name}${condition ? html`<span>${condition}</span>` : nothing}</span>`;
}
