import { html } from 'lit-html';
import { toast } from '../../core';
import { openPage } from '../../core/ui/page';
import { fetchFile } from '../../net';
import { openDataExport } from '../export/export-sheet';
import { factRow, row } from '../rows';
import { leaveFor } from './reopen';

const MB = 1_048_576;
/** The prefix of the service worker's caches. */
const APP_FILES = 'odalen-app-';

export function openDataSettings(): void {
  let size = '计算中…';
  const page = openPage({ title: '数据管理' });

  const showPreferences = () => leaveFor('preferences', page, openDataSettings);
  const clear = async () => {
    try {
      // Recordings and settings are stored elsewhere and aren't deleted.
      const names = await caches.keys();
      // Offline, the app's own files must stay: without them it couldn't start.
      const unneeded = names.filter((name) => navigator.onLine || !name.startsWith(APP_FILES));
      await Promise.all(unneeded.map((name) => caches.delete(name)));
      // A request makes the service worker fetch the app's files again, because the next start may be offline.
      void fetchFile(import.meta.url).catch(() => undefined);
      size = '本机缓存 · 已清理';
      toast('已清理本机缓存 · 下次打开将重新加载');
      paint();
    } catch {
      toast('caches' in window ? '清理失败' : '当前环境无可清理缓存');
    }
  };
  const paint = () =>
    page.update(html`
      <div class="rows">${row({ id: 'export', icon: 'upload', title: '数据导出', note: '选择 JSON / Markdown 与导出范围' }, openDataExport)}</div>
      <h3 class="rows-title">偏好与缓存</h3>
      <div class="rows">
        ${row({ id: 'prefs', title: '我的偏好', note: '系统学习的使用偏好 · 可停用或删除' }, showPreferences)}
        ${factRow({ id: 'cache', title: '离线缓存', note: size }, html`<button
          type="button"
          class="chip"
          data-r="clear"
          @click=${clear}
        >
          清理
        </button>`)}
      </div>
      <p class="rows-note">导出不会删除或修改现有数据 · 注销账号见「编辑资料」</p>
    `);
  paint();
  void (async () => (await navigator.storage.estimate()).usage)().catch(() => undefined).then((usage) => {
    size = usage === undefined ? '大小未知' : `本机缓存 · ${Math.max(1, Math.round(usage / MB))} MB`;
    paint();
  });
}
