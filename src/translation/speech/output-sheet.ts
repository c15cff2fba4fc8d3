/*
 * Shows a sheet with the connected headset, a spoken sound test and the switch for `subOnly`.
 * `paint` redraws the whole sheet from two sources: the local `headset` and the shared
 * `talkConfig`. It runs at once with the headset still unknown, again when the lookup resolves,
 * and after each use of the switch. The headset is looked up once per opening, so a change made
 * while the sheet is open isn't shown.
 */
import { html } from 'lit-html';
import { icon } from '../../core';
import { openSheet } from '../../core/ui/sheet';
import '../../core/ui/switch.css';
import { readAloud, stopReading } from '../aloud/reading';
import { changeTalkConfig, talkConfig } from '../settings';
import { connectedHeadset } from './headset';

/** The audio output of conversations and of texts that are read aloud. */
export function openOutput(): void {
  const sheet = openSheet({ title: '耳机与输出', sub: '对话翻译 · 文本朗读 共用此配置', onClose: stopReading }, '');
  /** Undefined while unknown. */
  let headset: string | undefined;
  const device = () => {
    // Undefined has to be tested first: `!headset` also holds for it, and a lookup under way would
    // be shown as a missing headset.
    if (headset === undefined) return html`<span>正在查找耳机…</span>`;
    if (!headset) return html`<span><b>未连接耳机</b><small>连接后对方的话将从耳机播报</small></span>`;
    return html`<span><b>${headset}</b><small>已连接 · 音频跟随设备</small></span>
      <button type="button" class="chip accent" @click=${test}>试音</button>`;
  };
  const test = ({ currentTarget }: Event) =>
    void readAloud('试音：如果你能听到这句话，说明耳机输出正常。', { control: currentTarget as HTMLElement });
  const paint = () =>
    sheet.update(html`
      <div class="od-device">${icon('headset')}${device()}</div>
      <div class="od-choices-row"><span class="sl">音频跟随设备<small>连耳机=对方的话进耳机；未连=外放</small></span><span class="chip">自动</span></div>
      <button type="button" class="od-choices-row" role="switch" aria-checked=${talkConfig.subOnly} @click=${() => {
        changeTalkConfig({ subOnly: !talkConfig.subOnly });
        paint();
      }}><span class="sl">仅字幕模式<small>全程不出声，双方看屏</small></span><span class="switch"></span></button>
      <p class="od-foot">音色 / 语速 / 存档默认见 我的 › 翻译设置</p>
      <button type="button" class="button primary wide" @click=${sheet.close}>完成</button>
    `);
  paint();
  void connectedHeadset().then((found) => {
    headset = found;
    paint();
  });
}
