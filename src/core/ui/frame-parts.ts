/*
 * Draws the search and message buttons of the top bar and registers the operations that open
 * search, messages, help and the welcome. A button only calls an operation on `App`; the operation
 * imports its module and then runs the function found there. The icons are drawn first without the
 * unread mark, and again when the unread state is reported.
 */
import { html, render } from 'lit-html';
import { App, define } from '../app';
import { $ } from '../dom';
import { whenUnreadKnown } from '../messages/unread';
import { forgetWithUser } from '../search/recent';
import { icon } from './icons';
import { toast } from './toast';
import './top-icons.css';

// Parts of the frame that are fetched when they are first opened, and the two icons in the top bar that open them.

declare module '../app' {
  interface AppOperations {
    openMessages(): void;
  }
}

const openers = {
  openGlobalSearch: () => import('../search').then(({ openSearch }) => openSearch),
  openMessages: () => import('../messages').then(({ openMessages }) => openMessages),
  showHelp: () => import('./help').then(({ showHelp }) => showHelp),
  showOnboarding: () => import('./welcome').then(({ showWelcome }) => showWelcome),
};

function opener(load: () => Promise<() => void>): () => void {
  // The failure handler is the second argument of `then`, not a `catch`: it answers a failed load
  // only, so an error thrown by `open` itself doesn't show the network message.
  return () => void load().then((open) => open(), () => toast('网络不稳，请稍后再试'));
}

export function installFrameParts(): void {
  define({
    openGlobalSearch: opener(openers.openGlobalSearch),
    openMessages: opener(openers.openMessages),
    showHelp: opener(openers.showHelp),
    showOnboarding: opener(openers.showOnboarding),
  });
  forgetWithUser();
  const icons = $('.phone-topbar-actions')!;
  whenUnreadKnown((hasUnread) => paintIcons(icons, hasUnread));
  paintIcons(icons, false);
}

/**
 * Class and label change together, so that the unread state is read out as well as marked for the
 * styles.
 */
function paintIcons(host: HTMLElement, hasUnread: boolean): void {
  render(
    html`<button type="button" id="kx-top-search" class="icon-button kx-top-ico" aria-label="全局搜索" @click=${() => App.openGlobalSearch()}>${icon('search')}</button>
      <button type="button" id="kx-top-msg" class="icon-button kx-top-ico ${hasUnread ? 'has-unread' : ''}" aria-label=${hasUnread ? '消息中心，有未读消息' : '消息中心'} @click=${() => App.openMessages()}>
        ${icon('bell')}<span id="kx-top-dot"></span>
      </button>`,
    host,
  );
}
