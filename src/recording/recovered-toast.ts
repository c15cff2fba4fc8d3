/*
 * Puts a toast on the phone screen at most once per page load. It goes after six seconds or when
 * its button is pressed, which also opens the list.
 */
import { html, render } from 'lit-html';
import { $, announce, navigateTo } from '../core';
import { leaveAfter } from '../core/ui/leave-after';
import './recovered-toast.css';

const SHOWN_MS = 6000;

let wasShown = false;

/** Says once, over any view, that interrupted recordings were saved. */
export function showRecovered(count: number): void {
  // A count of zero returns before the flag is set, so a later call with recovered recordings can
  // still show the toast.
  if (wasShown || count === 0) return;
  wasShown = true;
  const element = document.createElement('div');
  element.dataset.kxOverlay = 'native-recovered-toast';
  element.className = 'recovered-toast';
  $('.phone-screen')!.append(element);
  const remove = leaveAfter(SHOWN_MS, element);
  const look = () => {
    remove();
    navigateTo('rec');
  };
  const text = count > 1 ? `已自动保存 ${count} 段中断录音` : '录音中断，已自动保存';
  announce(text);
  render(html`<span>${text}</span><button type="button" @click=${look}>查看</button>`, element);
}
