import { html, nothing } from 'lit-html';
import { openForgotPassword, openRebindPhone } from '../account';
import { $, activeView, emit, kxMaskPhone, on, phoneNumber, toast } from '../core';
import { typed } from '../core/ui/typed';
import { openPage, type Page } from '../core/ui/page';
import { KestroAuth, refusalOf, type UserProfile } from '../net';
import { deleteAccount, logOut } from './account-end';
import { avatar, avatarChoice } from './avatar';
import './edit-profile.css';
import { extrasOf, keepExtras } from './extras';
import { changeProfile, refreshProfile } from './profile';
import { row } from './rows';
import { segments } from '../core/ui/segments';

const GENDERS = ['男', '女', '保密'].map((gender) => [gender, gender] as const);

/** The longest wait for the current profile before a change is saved. */
const REFRESH_MS = 5000;

/** The keys of typed texts, which are kept until they are saved or discarded. */
const [NAME, OCCUPATION, BIO] = ['profile-name', 'profile-occupation', 'profile-bio'] as const;
const forgetTyped = () => typed.forget(NAME, OCCUPATION, BIO);

let open: Page | undefined;

/** The account page: profile, sign-in settings, and deletion. */
export function openEditProfile(): void {
  const known = KestroAuth.getUser();
  if (!known?.phone || known.is_anonymous !== false) return;
  open?.close();

  // Only fields changed here override the service's profile, which may arrive late.
  let chosen: Pick<UserProfile, 'avatar' | 'gender'> = {};
  const profile = () => {
    const user = KestroAuth.getUser() ?? known;
    return { ...user, ...extrasOf(user), ...chosen };
  };
  let picking = false;
  let busy = false;
  const beneath = activeView();
  const onClose = () => {
    open = undefined;
    // Typed texts are kept if the page was closed by a notification, say, and not by the user; also until they have been saved.
    if (activeView() === beneath && !busy) forgetTyped();
  };
  const page = openPage({ title: '编辑资料', onClose });
  open = page;
  page.element.id = 'kx-zedit';

  const value = (id: string) => $<HTMLInputElement>(`#${id}`, page.element)!.value.trim();
  const save = async () => {
    const refusal = await whileBusy(async () => {
      // All fields are sent, so changes from other devices must be read first.
      await refreshProfile(AbortSignal.timeout(REFRESH_MS));
      const { avatar: picture, gender } = profile();
      const bio = value('kx-zedit-bio');
      const patch = { display_name: value('kx-zedit-name'), occupation: value('kx-zedit-occ'), bio };
      const refusal = await store({ ...patch, ...(gender && { gender }), ...(picture && { avatar: picture }) });
      if (!refusal) keepExtras({ gender, bio });
      return refusal;
    });
    if (refusal) return toast(refusal);
    forgetTyped();
    emit('profile-changed');
    toast('已保存');
    page.close();
  };
  const whileBusy = async <Result>(work: () => Promise<Result>): Promise<Result> => {
    busy = true;
    paint();
    return work().finally(() => {
      busy = false;
      if (!page.signal.aborted) paint();
    });
  };
  const changePassword = () => {
    const phone = phoneNumber(profile().phone);
    openForgotPassword({
      phone,
      title: '修改密码',
      subtitle: '验证手机号后设置新密码',
      // Another number would sign in to another account, and a lost number couldn't get back into this one.
      refusePhone: (other) => (other === phone ? undefined : '请填写已绑定的手机号，已换号请先换绑手机'),
    });
  };

  const choose = (change: typeof chosen) => {
    chosen = { ...chosen, ...change };
    paint();
  };

  const fields = () => {
    const user = profile();
    return html`<div class="profile">
      ${avatar(user, user.display_name ?? '')}
      <button type="button" class="button quiet" id="kx-zedit-chav" aria-expanded=${picking} @click=${() => {
        picking = !picking;
        paint();
      }}>更换头像</button>
      ${picking ? avatarChoice(user.avatar, (avatar) => choose({ avatar })) : nothing}
    </div>
    <h3 class="rows-title">基本信息</h3>
    <div class="rows">
      <label class="row">
        昵称<input
          id="kx-zedit-name"
          maxlength="20"
          placeholder="你的名字"
          autocomplete="nickname"
          value=${typed.text(NAME, user.display_name)}
          @input=${typed.keep(NAME)}
        />
      </label>
      <div class="row">性别${segments('性别', GENDERS, user.gender ?? '', (gender) => choose({ gender }))}</div>
      <label class="row">
        行业<input
          id="kx-zedit-occ"
          maxlength="20"
          placeholder="如：硬件 · 智能制造"
          autocomplete="organization-title"
          value=${typed.text(OCCUPATION, user.occupation)}
          @input=${typed.keep(OCCUPATION)}
        />
      </label>
    </div>
    <h3 class="rows-title">个人简介</h3>
    <textarea
      id="kx-zedit-bio"
      class="field"
      rows="3"
      maxlength="120"
      placeholder="介绍一下自己…"
      aria-label="个人简介"
      .defaultValue=${typed.text(BIO, user.bio)}
      @input=${typed.keep(BIO)}
    ></textarea>
    <h3 class="rows-title">账号与安全</h3>
    <div class="rows">
      ${row({ id: 'phone', title: '手机', value: `${kxMaskPhone(user.phone)} 已绑定` }, openRebindPhone)}
      ${row({ id: 'pw', title: '登录密码', value: user.has_password ? '修改' : '设置' }, changePassword)}
    </div>
    <div class="profile-end">
      <button type="button" class="button wide" data-zed="logout" @click=${() => whileBusy(logOut)}>退出登录</button>
      <button type="button" class="button quiet wide" data-zed="del" @click=${() => whileBusy(deleteAccount)}>注销账号</button>
    </div>`;
  };
  const paint = () =>
    // Text typed while the profile is being saved would be lost.
    page.update(html`<div class="profile-fields" ?inert=${busy} aria-busy=${busy}>${fields()}</div>`, {
      actions: html`<button type="button" class="button quiet" id="kx-zedit-save" ?disabled=${busy} @click=${save}>保存</button>`,
    });
  paint();
  on('profile-changed', paint, page.signal);
  void refreshProfile();
}

/** Saves profile changes. Resolves to a message if that failed. */
export async function store(patch: Partial<UserProfile>): Promise<string | undefined> {
  try {
    const reply = await changeProfile(patch);
    return reply.user ? undefined : refusalOf(reply) || '保存失败';
  } catch {
    return '保存失败，请检查网络';
  }
}
