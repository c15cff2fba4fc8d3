/*
 * Shows a summary of the account with rows for the settings, and swaps it for the account form in
 * the same view. A controller marks which of the two is shown: it is set while the form is open,
 * and the list clears it.
 */
import { html, render } from 'lit-html';
import { openRebindPhone } from '../../account';
import { $, on, phoneNumber, type Visit } from '../../core';
import { KestroAuth } from '../../net';
import { avatar } from '../avatar';
import { row } from '../rows';
import { showAccountBlock } from './account-block';
import './legacy.css';
import { ROWS } from './rows';

/** +86 138 0013 8000 */
function grouped(phone?: string): string {
  const number = phoneNumber(phone);
  // For 13800138000 the pattern matches the first seven digits and puts a space after 138 and
  // after 0013. Other lengths stay ungrouped, and an empty number gets no prefix.
  return number && `+86 ${number.length === 11 ? number.replace(/^(...)(....)/, '$1 $2 ') : number}`;
}

/** The first version of the page, on which the account is edited in place. */
export function enter({ view, signal }: Visit): void {
  const user = () => KestroAuth.getUser() ?? {};
  let edit: AbortController | undefined;
  const list = () => {
    // Ends the form's visit, so that a request finishing later no longer paints it.
    edit?.abort();
    edit = undefined;
    if (signal.aborted) return;
    const name = user().display_name?.trim() || '我的账户';
    render(
      html`<div class="me-profile card">
        ${avatar(user(), name)}<span class="row-text"><strong>${name}</strong><small>${grouped(user().phone)}</small></span>
      </div>
        <button type="button" class="button wide" data-zme="edit" @click=${drill}>编辑资料</button>
        <h2 class="rows-title">设置</h2>
        <div class="rows">
          ${row({ id: 'rebind', icon: 'phone', title: '换绑手机' }, openRebindPhone)}
          ${ROWS.prefs()}${ROWS.vocab()}${ROWS.export()}${ROWS.terms()}${ROWS.privacy()}
        </div>`,
      view,
    );
  };
  const drill = () => {
    edit = new AbortController();
    // Leaving the page ends the form too. The listener is bound to the form's own signal, so
    // opening the form repeatedly doesn't pile up listeners.
    signal.addEventListener('abort', () => edit?.abort(), { signal: edit.signal });
    render(html`<button type="button" class="button quiet kx-zme-back" @click=${list}>‹ 返回</button><div class="kx-acct"></div>`, view);
    showAccountBlock({ view: $('.kx-acct', view)!, signal: edit.signal }, { editing: true });
  };
  list();
  // Saving emits this event while the form is open, and the list must not replace the form then.
  on('profile-changed', () => edit || list(), signal);
}
