import { html, render } from 'lit-html';
import { $, announce, navigateTo } from '../core';
import { leaveAfter } from '../core/ui/leave-after';

const SHOWN_MS = 6000;

let told = false;

/** Says once, wherever the user is, that interrupted recordings were saved. */
export function showRecovered(count: number): void {
  if (told || count === 0) return;
  told = true;
  const element = document.createElement('div');
  element.dataset.kxOverlay = 'native-recovered-toast';
  element.className = 'recovered-toast';
  $('.phone-screen')!.append(element);
  leaveAfter(SHOWN_MS, element);
  const look = () => {
    navigateTo('rec');
    element.remove();
  };
  const text = count > 1 ? `已自动保存 ${count} 段中断录音` : '录音中断，已自动保存';
  announce(text);
  render(html`<span>${text}</span><button type="button" @click=${look}>查看</button>`, element);
}
