/*
 * Draws the account header, the account form and a list of rows, either as a page or as a dialog.
 * Both use `draw`, which takes the rows as a function and builds them again on each repaint. The
 * form has its own container and looks after itself.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { $, icon, kxMaskPhone, LAYER, on, openOverlay, type Visit } from '../../core';
import { KestroAuth } from '../../net';
import { avatar } from '../avatar';
import { showAccountBlock } from './account-block';
import './legacy.css';
import { ROWS } from './rows';

function hero(): TemplateResult {
  const user = KestroAuth.getUser() ?? {};
  const phone = kxMaskPhone(user.phone);
  // Missing parts drop out together with their separator. Without occupation and name, the phone
  // number becomes the heading and isn't repeated below it.
  const name = [user.occupation, user.display_name?.trim()].filter(Boolean).join(' · ');
  return html`<header class="kx-acp-hero">
    ${avatar(user, user.display_name || phone)}
    <div><h2>${name || phone || 'Odalen 账户'}</h2>${name && phone ? html`<p class="kx-acp-hero-line">${phone}</p>` : nothing}</div>
  </header>`;
}

/** Draws the account with the given rows below it, and redraws it when the profile changes. */
function draw({ view, signal }: Visit, rest: () => TemplateResult): void {
  // The container for the form is a fixed part of the template, so a repaint keeps the element and
  // what was rendered into it. An open form thus survives a change of the profile.
  const paint = () => render(html`${hero()}<div class="kx-acct"></div>${rest()}`, view);
  paint();
  on('profile-changed', paint, signal);
  // Only after the first paint, which creates the container.
  showAccountBlock({ view: $('.kx-acct', view)!, signal });
}

const isInShell = () => /KestrixAndroid|KestrixiOS|KestrixHarmony/.test(navigator.userAgent);

/** The account panel as a page. */
export function enter(visit: Visit): void {
  draw(visit, () => html`
    <h2 class="rows-title">设置</h2>
    <div class="rows">${isInShell() ? nothing : ROWS.install()}${ROWS.update()}${ROWS.vocab()}${ROWS.export()}</div>
    <h2 class="rows-title">关于</h2>
    <div class="rows">${ROWS.privacy()}${ROWS.terms()}${ROWS.report()}</div>
  `);
}

/** The account panel as a dialog. */
export function openAccountPanel(): void {
  const { element, close, signal } = openOverlay({ name: 'account', layer: LAYER.sheet, label: '账户' });
  render(
    html`<div class="dialog kx-acp-panel">
      <button type="button" class="icon-button kx-acp-x" aria-label="关闭" @click=${close}>${icon('close')}</button>
      <div class="kx-acp-body"></div>
    </div>`,
    element,
  );
  // The install row gets `close`, so the dialog is gone before the next sheet opens.
  draw(
    { view: $('.kx-acp-body', element)!, signal },
    () => html`<div class="rows">${ROWS.install(close)}${ROWS.update()}${ROWS.privacy()}${ROWS.report()}${ROWS.terms()}</div>`,
  );
}
