/*
 * Opens a page with the brand, the version, the update check, the legal texts and the ways to
 * reach support. What can change on it is the running check, the version label and whether an
 * update is known. `paint` reads these afresh, and runs before and after a check, after the
 * shell's answer and when an update becomes known.
 */
import { html, nothing } from 'lit-html';
import { on } from '../../core';
import { openPage } from '../../core/ui/page';
import { openLegal, type LegalKind } from '../../legal';
import { SUPPORT_EMAIL } from '../../net';
import { SITE_RECORD, SLOGAN } from '../deployment';
import { row } from '../rows';
import { contactSupport, writeToSupport } from '../support';
import { askShellVersion, versionLabel } from '../updates/channel';
import { checkForUpdates } from '../updates/check';
import { isUpdateKnown } from '../updates/known';
import './about.css';
import { openDiagnostics } from './diagnostics';

/**
 * Heights of the logo's bars in pixels.
 */
const BARS = [16, 28, 40, 24, 33, 14];

export function openAbout(): void {
  const page = openPage({ title: '关于Halvane' });
  let checking = false;
  const check = async () => {
    // The row stays enabled during a check, so this flag is what stops a second tap from starting
    // another.
    if (checking) return;
    checking = true;
    paint();
    await checkForUpdates();
    checking = false;
    paint();
  };
  // The kind serves both as the row's id and as the text to open.
  const legal = (kind: LegalKind, title: string, note?: string) => row({ id: kind, title, note }, () => openLegal(kind));
  const paint = () =>
    page.update(html`
      <div class="about-brand">
        <div class="about-logo" aria-hidden="true">${BARS.map((height) => html`<i style="height:${height}px"></i>`)}</div>
        <p><strong>Odalen</strong> Halvane</p>
        <p>${SLOGAN}</p>
        ${versionLabel() ? html`<small>版本 <span data-kx-ota-cv>${versionLabel()}</span></small>` : nothing}
      </div>
      <div class="rows">
        ${row({ id: 'ota', title: '检查更新', value: checking ? '检查中…' : isUpdateKnown() ? '新版' : undefined }, check)}
        ${row({ id: 'diagnostic', title: '录音诊断', note: '采集引擎 · 音频参数 · 兼容开关' }, openDiagnostics)}
      </div>
      <h3 class="rows-title">协议与政策</h3>
      <div class="rows">${legal('terms', '用户协议')}${legal('privacy', '隐私政策')}${legal('licenses', '开源软件许可')}</div>
      <h3 class="rows-title">个人信息与权限</h3>
      <div class="rows">${legal('permissions', '权限申请与使用说明')}${legal('collect', '个人信息收集与共享清单')}${legal('minors', '未成年人个人信息保护规则')}</div>
      <h3 class="rows-title">账号与算法</h3>
      <div class="rows">${legal('deletion', '账号注销规则')}${legal('algorithm', '算法与模型服务说明', '第三方大模型 · 深度合成备案公示')}</div>
      <h3 class="rows-title">帮助与反馈</h3>
      <div class="rows">
        ${row({ id: 'report', title: '举报与反馈' }, () => writeToSupport('[举报与反馈] Odalen Halvane'))}
        ${row({ id: 'support', title: '联系客服', note: SUPPORT_EMAIL }, contactSupport)}
      </div>
      <p class="about-record">${SITE_RECORD}</p>
    `);
  paint();
  // The page doesn't wait for the shell. The version line is left out while there is no label, and
  // this repaint can add it.
  void askShellVersion().then(paint);
  // Bound to the page's signal, so that a closed page isn't painted again by this event.
  on('update-known', paint, page.signal);
}
