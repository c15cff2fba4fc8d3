import { html, nothing, render } from 'lit-html';
import { userIsLeaving, whenUserLeaves } from '../../net';
import { injected } from '../../shell';
import { App } from '../app';
import { emit } from '../events';
import { navigateTo } from '../places/navigation';
import { recordings, reprocess } from '../records';
import { telemetry } from '../telemetry/telemetry';
import { icon } from '../ui/icons';
import { LAYER, openOverlay } from '../ui/overlay';
import { endToast, toast } from '../ui/toast';
import type { ErrorKind } from './error-kinds';
import { ERROR_TEXTS } from './error-texts';
import './error-card.css';

export interface ShowErrorOptions {
  primaryLabel?: string;
  /** Text on the data that was kept; false for none (then set `subOverride` too, because some kinds' texts promise a copy). */
  preserved?: string | false;
  subOverride?: string;
  secondary?: false;
  /** False if only the buttons may close the card, because closing it has a consequence. */
  dismissible?: false;
  /** Replaces the default action of the primary button. */
  onPrimary?: () => void;
  /** Runs when the card is closed by anything but its primary button. */
  onClose?: () => void;
  /** For telemetry; never shown. */
  detail?: string;
}

/** Removes the shown card without its callbacks. */
let dropShown: (() => void) | null = null;

// The next user must not see the card.
whenUserLeaves(() => dropShown?.());

/**
 * Shows a failure that the user has to deal with; use a toast for those that may resolve themselves. Returns a function that
 * removes the card when the failure is over.
 */
export function showError(kind: ErrorKind, options: ShowErrorOptions = {}): () => void {
  if (userIsLeaving()) return () => undefined;
  const text = ERROR_TEXTS[kind] ?? ERROR_TEXTS.unknown;
  const label = options.primaryLabel ?? text.primary;
  const preserved = options.preserved === false ? '' : (options.preserved ?? text.preserved);
  const onlyCloses = label === '关闭' || label === '知道了';

  dropShown?.();
  endToast();
  let answer = options.onClose;
  const { element, close } = openOverlay({
    name: 'error',
    layer: LAYER.notice,
    label: text.title,
    dismissible: options.dismissible,
    onClose: () => {
      dropShown = null;
      answer?.();
    },
  });
  element.id = 'kxRecErr';
  // The back key would press the card's button else, or change the page beneath the card.
  if (options.dismissible === false) Object.assign(element, { __kxClose: () => undefined });
  const drop = () => {
    answer = undefined;
    close();
  };
  dropShown = drop;
  const primary = () => {
    answer = options.onPrimary ?? (() => void defaultAction(kind));
    close();
  };
  render(
    html`<div class="dialog error-card">
      <span class="error-icon">${icon(text.icon)}</span>
      <h2>${text.title}</h2>
      <p>${options.subOverride ?? text.sub}</p>
      ${preserved ? html`<p class="preserved">${icon('check')}<span>${preserved}</span></p>` : nothing}
      <div class="kx-cfm-btns">
        ${options.secondary === false || onlyCloses
          ? nothing
          : html`<button type="button" class="button" data-act="close" @click=${close}>关闭</button>`}
        <button type="button" class="button primary" data-act="primary" @click=${primary}>${label}</button>
      </div>
    </div>`,
    element,
  );

  if (options.detail) console.warn('[odalen-error]', kind, options.detail.slice(0, 300));
  telemetry(`err_modal_${kind}`, 'info', options.detail?.slice(0, 200) ?? '');
  return drop;
}

async function defaultAction(kind: ErrorKind): Promise<void> {
  switch (kind) {
    case 'too-short':
    case 'silent':
    case 'asr-empty':
    case 'network':
      return navigateTo('rec');
    case 'summary-no-transcript':
      return navigateTo('summary');
    case 'summary-failed':
      if (!App.activeRecord) return;
      navigateTo('summary');
      return emit('moment-wanted', { id: App.activeRecord.id });
    case 'mic-blocked':
      if (injected.has('openAppSettings')) return injected.tell('openAppSettings');
      // Browsers let no page open their settings.
      return toast('未开启麦克风权限，请在系统设置开启后重试');
    case 'asr-failed':
      return processAgain();
    default:
  }
}

async function processAgain(): Promise<void> {
  const id = App.activeRecord?.id;
  if (!id) return;
  try {
    await reprocess(id, 'everything');
    await recordings.refresh(id);
  } catch (error) {
    showError('asr-failed', { detail: String(error) });
  }
}
