/*
 * Shows the account actions in a given view and, when unfolded, a form for profile and password.
 * One call keeps its state in local variables: the chosen picture, whether a request is running,
 * and whether the form is open. Changes to them are followed by `paint`, which renders the block
 * again. Saving sends the profile first and the password second, then announces the change.
 */
import { html, nothing, render } from 'lit-html';
import { showGuestForm } from '../../account';
import { $, emit, toast, type Visit } from '../../core';
import { KestroAuth, refusalOf } from '../../net';
import { deleteAccount, logOut } from '../account-end';
import { avatarChoice } from '../avatar';
import { store } from '../edit-profile';
import './legacy.css';

const LOCALES = [['zh-CN', '简体中文'], ['zh-TW', '繁體中文'], ['en-US', 'English']] as const;

/**
 * `abcd1234` passes with exactly 8 characters, `abcdefgh` fails for want of a digit. Only the
 * letters A to Z count as letters, in either case.
 */
const isGoodPassword = (text: string) => text.length >= 8 && text.length <= 64 && /[A-Za-z]/.test(text) && /\d/.test(text);

/** The form for profile, password and deletion of the account. Without an account, the sign-in form. */
export function showAccountBlock(visit: Visit, { editing = false } = {}): void {
  const { view, signal } = visit;
  const known = KestroAuth.getUser();
  // A missing `is_anonymous` counts as a guest: the form needs an explicit false and a phone
  // number.
  if (!known?.phone || known.is_anonymous !== false) return void showGuestForm(visit);

  let picture = known.avatar;
  let busy = false;
  // Undefined if the field isn't drawn, such as the old password of an account that has none.
  const value = (id: string) => $<HTMLInputElement>(`#${id}`, view)?.value;
  // Paints before the work starts, so that the buttons are disabled during the request. A
  // rejection also ends the busy state and then reaches the caller.
  const whileBusy = async <Result>(work: () => Promise<Result>): Promise<Result> => {
    busy = true;
    paint();
    return work().finally(() => {
      busy = false;
      paint();
    });
  };

  const save = async () => {
    const password = value('kx-pw-new') ?? '';
    // Checked before any request, so an unsuitable password doesn't leave a half-saved form. An
    // empty one means that the password stays as it is.
    if (password && !isGoodPassword(password)) return toast('密码需 8–64 位，且同时包含字母与数字');
    // An emptied occupation is sent as an empty text, which clears it. A missing picture is left
    // out instead.
    const profile = {
      display_name: value('kx-edit-name')!.trim(),
      occupation: value('kx-edit-occ')!.trim(),
      locale: value('kx-edit-lang')!,
      ...(picture && { avatar: picture }),
    };
    const old = value('kx-pw-old');
    // The password is sent only if `store` reports no refusal. A refused profile therefore leaves
    // the password unchanged.
    const refusal = await whileBusy(async () => (await store(profile)) ?? (password ? storePassword(password, old) : undefined));
    // The profile may have been saved even if the password was rejected.
    emit('profile-changed');
    // Returning here leaves the form open with the typed texts, so the user can correct them.
    if (refusal) return toast(refusal);
    toast(password ? '资料与密码已保存' : '已保存');
    // Closing the form removes its fields, and with them the typed passwords.
    editing = false;
    paint();
  };

  const pane = () => {
    const { display_name = '', occupation = '', locale, has_password } = KestroAuth.getUser() ?? {};
    return html`<div id="kx-acct-edit">
      ${avatarChoice(picture, (id) => {
        picture = id;
        paint();
      })}
      <label>姓名<input id="kx-edit-name" class="field" maxlength="20" placeholder="你的名字" value=${display_name.trim()} /></label>
      <label>职业<input id="kx-edit-occ" class="field" maxlength="20" placeholder="如：产品经理（可留空）" value=${occupation.trim()} /></label>
      <label>
        语言<select id="kx-edit-lang" class="field">
          ${LOCALES.map(([code, name]) => html`<option value=${code} ?selected=${code === locale}>${name}</option>`)}
        </select>
      </label>
      <fieldset id="kx-acct-pw">
        <legend>${has_password ? '修改密码' : '设置密码'}（不改可留空）</legend>
        ${has_password
          ? html`<input id="kx-pw-old" class="field" type="password" autocomplete="current-password" placeholder="原密码" aria-label="原密码" />`
          : nothing}
        <input
          id="kx-pw-new"
          class="field"
          type="password"
          autocomplete="new-password"
          placeholder="新密码（8–64 位，需含字母与数字）"
          aria-label="新密码"
        />
      </fieldset>
      <button type="button" class="button primary wide" data-act="save-all" ?disabled=${busy} @click=${save}>保存</button>
    </div>`;
  };

  // A request can finish after the visit has ended. Painting then would draw into a view that the
  // user has left.
  const paint = () =>
    signal.aborted ||
    render(
      html`<div class="kx-acct-acts">
          <button type="button" class="button" data-act="edit" aria-expanded=${editing} @click=${() => {
            editing = !editing;
            paint();
          }}>编辑资料</button>
          <button type="button" class="button" data-act="logout" ?disabled=${busy} @click=${() => whileBusy(logOut)}>退出登录</button>
          <button
            type="button"
            class="button danger"
            data-act="del"
            ?disabled=${busy}
            @click=${() => whileBusy(deleteAccount)}
          >
            注销账号
          </button>
        </div>
        ${editing ? pane() : nothing}`,
      view,
    );
  paint();
}

/**
 * Returns undefined on success, otherwise the text to show. A failed request becomes a text too,
 * so the caller handles both in the same way.
 */
async function storePassword(next: string, old?: string): Promise<string | undefined> {
  try {
    const reply = await KestroAuth.setPassword(next, old);
    return reply.ok === true ? undefined : refusalOf(reply) || '密码设置失败';
  } catch {
    return '保存失败，请检查网络';
  }
}
