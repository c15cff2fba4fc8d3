/*
 * Shows the one dialog for updates and leads the user through it. For a package, `start`
 * downloads, each reported step is stored in `step` and painted, and `install` follows when the
 * download is done. For the site, `renew` switches to the new build. Both give way to a recording.
 * `paint` draws the whole dialog from `step` and `renewing`, so each change to them must be
 * followed by it.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { icon, LAYER, openOverlay, toast, type Overlay } from '../../core';
import { told } from '../../core/ui/told';
import { mayReload, whenReloadIsSafe } from '../../net';
import { plugin, type UpdateInfo } from '../../shell';
import { versionLabel } from './channel';
import './dialog.css';
import { cancelDownload, downloadPackage, installPackage, type DownloadStep } from './download';
import { isMandatory, isOldApp, packageSize, points } from './release';
import { postponeRenewal, renewNow } from './worker';

/** A new package for the shell, or a new build of the site. */
export type UpdateKind = 'android' | 'web';

const INSTALL_AFTER_MS = 700;

let open: Overlay | undefined;

export const isUpdateOpen = () => open !== undefined;

/** The dialog for all updates. `putOff`: runs when the user declines the update. */
export function showUpdate(kind: UpdateKind, info: UpdateInfo, putOff?: () => void): HTMLElement {
  // Closes an earlier dialog before `open` is replaced: its onClose sets `open` to undefined,
  // which would wipe out the new reference if it ran later.
  open?.close();
  const mandatory = isMandatory(info);
  let step: DownloadStep | undefined;
  let renewing = false;
  let download = new AbortController();

  const dialog = openOverlay({
    name: 'ota',
    layer: LAYER.update,
    label: '发现新版本',
    // The dialog must be answered, so the back key doesn't close it.
    dismissible: false,
    // Aborting ends the page's polling, while `cancelDownload` tells the shell to stop. A finished
    // download isn't cancelled, because `install` may close the dialog and still need the package.
    onClose: () => {
      open = undefined;
      download.abort();
      if (step?.is === 'running') toast('已取消下载');
      if (step && step.is !== 'done') void cancelDownload();
    },
  });
  open = dialog;
  const dismiss = () => {
    putOff?.();
    // Once the user has chosen to renew, closing the dialog no longer counts as postponing.
    if (kind === 'web' && !renewing) postponeRenewal();
    dialog.close();
  };
  if (mandatory) keepOpen(dialog.signal);
  // The download says that it continues: a tap beside the dialog must not cancel it.
  else dialog.element.addEventListener('click', ({ target }) => !step && target === dialog.element && dismiss(), { signal: dialog.signal });

  const start = () => {
    if (!plugin('KestroNative').has('triggerSelfUpdate')) return toast('原生更新不可用');
    // Each attempt needs its own controller: with an aborted signal, `downloadPackage` would stop
    // before its first poll and the dialog would show a running download forever.
    download = new AbortController();
    void downloadPackage((next) => {
      step = next;
      paint();
      // The dialog may be closed during the delay, and then nothing is installed.
      if (next.is === 'done') setTimeout(() => dialog.signal.aborted || install(), INSTALL_AFTER_MS);
    }, download.signal);
  };
  /** Closes the dialog during a recording, because it covers the controls that end the recording. */
  const giveWay = () => {
    if (mayReload()) return;
    toast('录音结束后自动更新');
    dialog.close();
  };
  // During a recording the dialog closes first, and the installation waits until a reload is safe.
  const install = () => {
    giveWay();
    // The installation ends the app.
    whenReloadIsSafe(installPackage);
  };
  // The step is set to running at once, which disables the button against a second tap. The
  // cancellation is awaited before the new start, so that it can't hit the new download. The user
  // may close the dialog meanwhile, hence the check.
  const again = async () => {
    download.abort();
    step = { is: 'running' };
    paint();
    await cancelDownload();
    if (!dialog.signal.aborted) start();
  };
  const renew = () => {
    renewing = true;
    giveWay();
    void renewNow();
    paint();
  };

  const paint = () =>
    render(
      html`<div class="dialog update">
        <header>
          <span class="chip accent">${icon('download')}发现新版本</span>
          <button type="button" class="icon-button" aria-label="关闭" @click=${dismiss}>${icon('close')}</button>
        </header>
        <h2>${kind === 'web' ? '发现网页新版本' : `v${info.latest ?? ''} 已就绪`}</h2>
        <p class="update-meta">${meta(kind, info)}</p>
        ${kind === 'android'
          ? html`<ul class="update-notes">
              ${isOldApp(info)
              ? html`<li class="warn">
                  ${icon('warning')}<strong>本次升级为全新应用「Odalen」：安装后桌面会新增 Odalen 图标，请改用新应用（数据云端同步不丢失），本旧版应用可手动卸载。</strong>
                </li>`
              : nothing}
              ${points(info.notes).map((point) => html`<li>${icon('check')}${point}</li>`)}
            </ul>`
          : nothing}
        ${step ? progress(step) : nothing}
        <div class="kx-cfm-btns">${buttons()}</div>
      </div>`,
      dialog.element,
    );

  // The first matching state wins: renewing, then the download's step, then the plain offer. A
  // mandatory update has no button for later.
  const buttons = (): TemplateResult => {
    const button = (label: string, run: () => unknown, main = true, busy = false) =>
      html`<button type="button" class="button ${main ? 'primary' : ''}" ?disabled=${busy} @click=${run}>${label}</button>`;
    if (renewing) return button('正在刷新…', () => undefined, true, true);
    if (step?.is === 'running') return button('正在下载…', () => undefined, true, true);
    if (step?.is === 'done') return button('立即安装并重启', install);
    // Giving up after a failure closes the dialog directly, not through `dismiss`, so `putOff`
    // doesn't run.
    if (step?.is === 'failed') return html`${button('取消更新', dialog.close, false)}${button('重新下载', again)}`;
    return html`${mandatory ? nothing : button('以后再说', dismiss, false)}${kind === 'web' ? button('刷新到最新版', renew) : button('立即更新', start)}`;
  };
  paint();
  return dialog.element;
}

/** 版本 v2.1.0 · 当前 v2.0.9 · 18.6 MB · 2026-05-01 */
function meta(kind: UpdateKind, { latest, current, size, date, published_at, releasedAt }: UpdateInfo): string {
  // `versionLabel` already includes the "v". Unknown parts are dropped along with their separator:
  // latest 2.1.0, current 2.0.9 and no size or date give "版本 v2.1.0 · 当前 v2.0.9".
  const known = current ? `v${current}` : versionLabel();
  const installed = known && `当前 ${known}`;
  const offer = kind === 'web' ? '刷新即用最新网页版' : latest && `版本 v${latest}`;
  return [offer, installed, packageSize(size), date ?? published_at ?? releasedAt].filter(Boolean).join(' · ');
}

function progress(step: DownloadStep): TemplateResult {
  const text = step.is === 'running' ? '下载中 · 后台继续' : step.is === 'done' ? '下载完成 · 正在拉起安装' : step.why;
  // Undefined if the shell reports no percentage: the text is then "…", and the bar has no value,
  // which makes it indeterminate. 41.6 is shown as 42%.
  const percent = step.is === 'done' ? 100 : step.is === 'running' ? step.percent : 0;
  return html`<div class="update-progress">
    <p>
      <span>${told(text)}</span>
      ${step.is === 'failed' ? nothing : html`<span>${percent === undefined ? '…' : `${Math.round(percent)}%`}</span>`}
    </p>
    ${step.is === 'failed' ? nothing : html`<progress max="100" value=${percent ?? nothing}></progress>`}
  </div>`;
}

/** Keeps the browser's back button from leaving the page below the dialog. */
function keepOpen(signal: AbortSignal): void {
  // Going back uses up the pushed entry and fires popstate, whereupon a new entry is pushed. This
  // lasts until the signal ends.
  const hold = () => history.pushState({ kxOtaForce: 1 }, '');
  hold();
  addEventListener('popstate', hold, { signal });
}
