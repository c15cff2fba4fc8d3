import { html } from 'lit-html';

/** A drawing of the card, with its two keys in their real places. */
export const cardArt = () => html`<svg class="kx-pen-art" viewBox="0 0 72 104" aria-hidden="true">
  <rect x="1" y="1" width="70" height="102" rx="11" fill="#e9eef0" stroke="#d3dcdf" />
  <rect x="12" y="13" width="26" height="13" rx="6.5" fill="#fff" stroke="#b9c6ca" />
  <circle cx="54" cy="19.5" r="6.5" fill="#fff" stroke="#b9c6ca" />
  <path d="M12 74h48M12 82h48M12 90h30" stroke="#c6d1d5" stroke-width="2.5" stroke-linecap="round" />
</svg>`;
