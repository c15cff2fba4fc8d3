/*
 * Draws the account card, the settings and the legal texts with a single function, which it hands
 * to `keepDrawn` along with two event names. User and version are read inside that function, so
 * each drawing shows the current ones.
 */
import { html } from 'lit-html';
import { icon, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { KestroAuth } from '../../net';
import { avatar } from '../avatar';
import { SLOGAN } from '../deployment';
import { openEditProfile } from '../edit-profile';
import { identity } from '../identity';
import { versionLabel } from '../updates/channel';
import './legacy.css';
import { ROWS } from './rows';

/** Account, settings and legal texts as one list of rows. */
export function enter(visit: Visit): void {
  keepDrawn(visit, () => {
    const user = KestroAuth.getUser() ?? {};
    // `identity` supplies only the second line here: without a name it would fall back to the
    // masked phone number, not to this text.
    const name = user.display_name?.trim() || '我的账户';
    return html`
      <button type="button" class="me-profile card" data-zme2="edit" @click=${openEditProfile}>
        ${avatar(user, name)}
        <span class="row-text"><strong>${name}</strong><small>${identity(user).line}</small></span>
        <span>编辑资料</span>${icon('forward')}
      </button>
      <h2 class="rows-title">设置</h2>
      <div class="rows">${ROWS.prefs()}${ROWS.vocab()}${ROWS.export()}${ROWS.update()}</div>
      <h2 class="rows-title">关于</h2>
      <div class="rows">${ROWS.support()}${ROWS.terms()}${ROWS.privacy()}</div>
      <p class="kx-zme-foot">${['Odalen', versionLabel()].filter(Boolean).join(' ')} · ${SLOGAN}</p>
    `;
  }, 'profile-changed', 'update-known');
}
