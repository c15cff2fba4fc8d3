/*
 * Builds an icon button for the top bar and returns it, so that the caller can go on changing it.
 */
import { html, render } from 'lit-html';
import { $ } from '../dom';
import { icon, type IconName } from './icons';

interface TopButton {
  id: string;
  label: string;
  icon: IconName;
  open(): void;
}

/** Adds an icon button to the end of the top bar. */
export function topButton({ id, label, icon: name, open }: TopButton): HTMLButtonElement {
  const button = document.createElement('button');
  Object.assign(button, { id, type: 'button', className: 'icon-button kx-top-ico', ariaLabel: label });
  button.addEventListener('click', open);
  render(html`${icon(name)}`, button);
  // The bar has to be in the page by now: the `!` checks nothing at run time.
  $('.phone-topbar-actions')!.append(button);
  return button;
}
