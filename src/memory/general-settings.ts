import { html, type TemplateResult } from 'lit-html';
import { chooseHeardLanguage, heardLanguage, row, switchRow } from '../me';
import { loadItem, saveItem } from '../net';

/** Notifications, which are on by default. The choice applies to all users of this device. No other code reads it yet. */
const NOTICES = [
  { id: 'task', title: '任务通知', note: '成稿完成 · 导出取件' },
  { id: 'todo', title: '待办与承诺提醒', note: '到期 · 逾期' },
];

const keyOf = (id: string) => `od_notify_${id}`;
const isOn = (id: string) => loadItem(keyOf(id)) !== '0';

export function generalSettings(paint: () => void): TemplateResult {
  const turn = (id: string) => {
    saveItem(keyOf(id), isOn(id) ? '0' : '1');
    paint();
  };
  return html`
    <h2 class="rows-title">通用设置</h2>
    <div class="rows" id="kx-pref-general">
      ${row({ id: 'transcribe-lang', title: '转写语言', value: heardLanguage() }, () => chooseHeardLanguage(paint))}
    </div>
    <h2 class="rows-title">消息通知</h2>
    <div class="rows" id="kx-pgen-notify">${NOTICES.map((notice) => switchRow(notice, isOn(notice.id), () => turn(notice.id)))}</div>`;
}
