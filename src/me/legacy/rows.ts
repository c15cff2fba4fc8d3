/*
 * Builds the rows that the legacy account pages share, while each page chooses and orders its own.
 * The entries are functions, so that values such as the version are read when a page is drawn.
 */
import { navigateTo } from '../../core';
import { openLegal } from '../../legal';
import { SUPPORT_EMAIL } from '../../net';
import { openDataExport } from '../export/export-sheet';
import { row } from '../rows';
import { contactSupport, reportContent } from '../support';
import { kxReadApkVer } from '../updates/channel';
import { checkForUpdates } from '../updates/check';
import { openInstallCentre } from './install-centre';

// The rows of the earlier account pages. They open the current screens.

export const ROWS = {
  prefs: () => row({ id: 'prefs', icon: 'spark', title: '我的偏好' }, () => navigateTo('preferences')),
  vocab: () => row({ id: 'vocab', icon: 'document', title: '专属词库', value: '通用已启用' }, () => navigateTo('vocab')),
  export: () => row({ id: 'export', icon: 'upload', title: '数据导出', value: 'JSON · MD' }, openDataExport),
  support: () => row({ id: 'support', icon: 'chat', title: '联系客服', value: SUPPORT_EMAIL }, contactSupport),
  terms: () => row({ id: 'open-terms', icon: 'document', title: '用户协议' }, () => openLegal('terms')),
  privacy: () => row({ id: 'open-privacy', icon: 'lock', title: '隐私政策' }, () => openLegal('privacy')),
  // Wrapped in a function because the row passes its click event to the handler, and
  // `reportContent` would take that as its argument.
  report: () => row({ id: 'open-report', icon: 'warning', title: '举报与反馈' }, () => reportContent()),
  update: () => row({ id: 'check-update', icon: 'retry', title: '检查更新', note: kxReadApkVer() }, checkForUpdates),
  // `leave` runs before the install sheet opens. The account dialog passes its close function, and
  // a page passes nothing and stays.
  install: (leave: () => void = () => undefined) =>
    row({ id: 'install', icon: 'download', title: '在 Android / iOS / 鸿蒙 上安装' }, () => {
      leave();
      openInstallCentre();
    }),
};
