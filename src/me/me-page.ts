/*
 * Draws the Me page: the account card, an empty place for each group that other features have
 * added, and the settings. A changed profile or a new group repaints it. Groups fill their places
 * themselves and get the signal of the visit, so they know when to stop.
 */
import { html, render } from 'lit-html';
import { icon, on, type IconName, type Visit } from '../core';
import { steadyTaps } from '../core/ui/steady-taps';
import { KestroAuth } from '../net';
import { avatar } from './avatar';
import { identity } from './identity';
import { meGroups } from './index';
import './me-page.css';
import { openEditProfile } from './edit-profile';
import { row } from './rows';
import { openAbout } from './settings/about';
import { openDataSettings } from './settings/data';
import { openRecordingSettings } from './settings/recording';
import { openTranslationSettings } from './settings/translation';

const SETTINGS: [id: string, picture: IconName, title: string, note: string, open: () => void][] = [
  ['recset', 'microphone', '录音设置', '录音诊断 · 纪要模板 · 快捷开录', openRecordingSettings],
  ['transset', 'interpret', '翻译设置', '对话存档 · 译文音色 · 常用语言对', openTranslationSettings],
  ['dataset', 'upload', '数据管理', '导出 JSON/MD · 我的偏好', openDataSettings],
  ['about', 'info', '关于Halvane', '检查更新 · 协议隐私 · 权限 · 个人信息清单 · 注销 · 算法备案', openAbout],
];

export function enter({ view, signal }: Visit): void {
  // Counts the groups that have been started in this visit. Repaints keep the existing places, so
  // starting a group again would set it up twice in the same one.
  let drawnGroups = 0;
  // Begins with the same measure that `paint` passes after drawing, the number of groups.
  const keepSteady = steadyTaps(String(meGroups.length));
  const paint = () => {
    const user = KestroAuth.getUser() ?? {};
    const { name, line } = identity(user);
    render(
      html`<div class="od-me-x">
        <button type="button" class="me-profile card" data-odme="edit" aria-label="${name}，账号与安全" @click=${openEditProfile}>
          ${avatar(user, name)}
          <span class="row-text"><strong>${name}</strong><small>${line}</small></span>
          ${icon('forward')}
        </button>
        ${meGroups.map(() => html`<div class="me-group"></div>`)}
        <h2 class="rows-title">设置</h2>
        <div class="rows">${SETTINGS.map(([id, picture, title, note, open]) => row({ id, icon: picture, title, note }, open))}</div>
      </div>`,
      view,
    );
    // Groups draw themselves, and may be added while the page is shown.
    const hosts = view.querySelectorAll<HTMLElement>('.me-group');
    // With two groups drawn and a third added, only index 2 runs. This relies on new groups being
    // appended at the end.
    for (; drawnGroups < hosts.length; drawnGroups++) meGroups[drawnGroups]!(hosts[drawnGroups]!, signal);
    keepSteady(view, String(hosts.length));
  };
  paint();
  on('profile-changed', paint, signal);
  on('me-group-added', paint, signal);
}
