import { html, render } from 'lit-html';
import { $, navigateTo } from '../core';

let told = false;

/** Says once, wherever the user is, that interrupted recordings were saved. */
export function showRecovered(count: number): void {
  if (told || count === 0) return;
  told = true;
  const element = document.createElement('div');
  element.dataset.kxOverlay = 'native-recovered-toast';
  element.className = 'recovered-toast';
  element.role = 'status';
  $('.phone-screen')!.append(element);
  const look = () => {
    navigateTo('rec');
    element.remove();
  };
  render(
    html`<span>${count > 1 ? `已自动保存 ${count} 段中断录音` : '录音中断，已自动保存'}</span><button type="button" @click=${look}>查看</button>`,
    element,
  );
  setTimeout(() => element.remove(), 6000);
}
