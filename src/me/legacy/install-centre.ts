/*
 * Opens a sheet with the ways to install the app and a guide below them. The user agent decides
 * which ways come first, which titles are marked as recommended and which guide is open at the
 * start. Choosing a guide row sets one variable and repaints the sheet.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { icon, LAYER } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import { ANDROID_PACKAGE } from '../deployment';
import { row } from '../rows';
import './legacy.css';

type Guide = 'ios' | 'harmony';

const GUIDES: { [name in Guide]: TemplateResult } = {
  ios: html`<b>iOS Safari 添加到主屏</b>
    <p>1. 用 <b>Safari</b> 打开本页（其它浏览器不行）</p>
    <p>2. 点底部分享按钮 <b>「⬆️」</b></p>
    <p>3. 下滑找到 <b>「添加到主屏幕」</b></p>
    <p>4. 命名 <b>Odalen</b> → 添加</p>
    <p>安装后桌面图标点开就是 native-like app · 自带启动屏 · 离线可用</p>`,
  harmony: html`<b>鸿蒙浏览器添加到桌面</b>
    <p>1. 用 <b>华为浏览器 / 鸿蒙系统浏览器</b> 打开本页</p>
    <p>2. 点右下角菜单 <b>「☰」</b></p>
    <p>3. 选 <b>「添加到桌面」</b> 或 <b>「快捷方式」</b></p>
    <p>4. 命名 <b>Odalen</b> → 确认</p>
    <p>桌面图标点开自动全屏 · 同一图谱云同步</p>`,
};

/** The possible systems of this device. Some user agents name two. */
export function systems(agent: string) {
  const says = (words: RegExp) => words.test(agent.toLowerCase());
  // Several can be true: `Android 12; HUAWEI P50` fits both Android and HarmonyOS. An agent that
  // says HarmonyOS and Android counts only as HarmonyOS.
  return {
    android: says(/android/) && !says(/harmonyos/),
    ios: says(/iphone|ipad|ipod/) && !says(/android/),
    harmony: says(/harmonyos|huawei|honor/),
  };
}

/**
 * Safari on iOS has its own `standalone` property, which the DOM types don't know, hence the cast.
 */
const isInstalled = () => matchMedia('(display-mode: standalone)').matches || (navigator as { standalone?: boolean }).standalone === true;

/** Instructions for installing the app. */
export function openInstallCentre(): void {
  const fits = systems(navigator.userAgent);
  // A device that fits only Android gets no guide, so the hint is shown in its place.
  let guide: Guide | undefined = fits.ios ? 'ios' : fits.harmony ? 'harmony' : undefined;
  const sheet = openSheet({
    title: '在你的设备上安装',
    sub: '所有端共享同一图谱 · 同一偏好 · 同一反思历史 · 改一次 OTA 全端生效',
    name: 'install',
    layer: LAYER.abovePages,
  });

  const titled = (system: keyof typeof fits, title: string) => (fits[system] ? `${title} · 推荐` : title);
  // The handler uses `paint`, which is declared further down. That works because it runs only on a
  // tap, after the sheet has been set up.
  const guideRow = (system: Guide, title: string, note: string) =>
    row({ id: `guide-${system}`, title: titled(system, title), note }, () => {
      guide = system;
      paint();
    });
  // Hidden if the operator hasn't set an address.
  const download = ANDROID_PACKAGE
    ? html`<a class="row" data-r="android" href=${ANDROID_PACKAGE} download>
        <span class="row-text"><span>${titled('android', 'Android APK')}</span><small>v1.0.0 · 16 MB · 直接 sideload 安装</small></span>
        ${icon('download')}
      </a>`
    : nothing;
  const ways: [keyof typeof fits, TemplateResult | typeof nothing][] = [
    ['android', download],
    ['ios', guideRow('ios', 'iOS · 添加到主屏', 'Safari 打开 → 分享 → 添加到主屏幕')],
    ['harmony', guideRow('harmony', '鸿蒙 · 添加到桌面', '华为浏览器 → 菜单 → 添加到桌面')],
  ];
  // True counts as 1 and false as 0, so fitting ways come first. Equal ones keep their order: a
  // device that fits only HarmonyOS gets HarmonyOS, Android, iOS.
  ways.sort(([one], [other]) => Number(fits[other]) - Number(fits[one]));

  // With an Android package the list has three ways, without it two, so the wording differs.
  const hint = isInstalled() ? '✓ 你已经在 PWA 模式运行' : `💡 点上面${ANDROID_PACKAGE ? '三个' : '的'}按钮看你对应设备的安装指引`;
  const paint = () =>
    sheet.update(
      html`<div class="rows" id="kx-dl-list">
        ${ways.map(([, way]) => way)}
      </div><div id="kx-dl-guide">${guide ? GUIDES[guide] : hint}</div>`,
    );
  paint();
}
