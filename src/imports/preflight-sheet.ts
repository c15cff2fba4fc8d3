/*
 * Draws the sheet in which chosen files are listed, removed and confirmed before their import, and
 * a help sheet about supported files. The state stays with the caller: `drawPreflightSheet`
 * renders the `Preflight` it gets, clicks go back through `PreflightActions`, and a change shows
 * only once the caller draws again. A module variable holds the open sheet, so a further draw
 * updates it instead of opening a second one.
 */
import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { fmtDur, icon, iconInText } from '../core';
import { openSheet, type Sheet } from '../core/ui/sheet';
import '../core/ui/switch.css';
import { told } from '../core/ui/told';
import { imports } from './entry';
import type { ChosenFile, Preflight } from './preflight';
import './preflight.css';

export interface PreflightActions {
  remove(file: ChosenFile): void;
  toggleSummary(): void;
  confirm(): void;
  closed(): void;
}

let sheet: Sheet | undefined;

/**
 * Does nothing while no sheet is open.
 */
export const closePreflightSheet = () => sheet?.close();

/** Opens the sheet, or updates the open one. */
export function drawPreflightSheet(preflight: Preflight, actions: PreflightActions): void {
  const head = { sub: `${preflight.files.length} 个文件 · 确认后导入` };
  const content = body(preflight, actions);
  // An update replaces the content and the file count, so the buttons use the latest `actions`.
  // `onClose` stays the one from the opening, and calls `closed` of the actions passed then.
  if (sheet) return sheet.update(content, head);
  sheet = openSheet({
    title: '导入录音',
    name: 'import-preflight',
    ...head,
    onClose() {
      // Cleared before `closed` runs, so that a draw from there or later opens a new sheet.
      sheet = undefined;
      actions.closed();
    },
  }, content);
}

/**
 * Rows are keyed by `key`, so removing a file leaves the elements of the others in place. Refused
 * files are listed apart and don't count towards the number on the confirm button.
 */
const body = ({ files, refused, wantsSummary }: Preflight, actions: PreflightActions) => html`
  <div class="imp-section">
    <h3>待导入文件</h3>
    <button type="button" class="button quiet" data-preflight-act="help" @click=${showSupport}>支持的文件${iconInText('forward')}</button>
  </div>
  ${files.length
    ? html`<ul class="imp-files">
        ${repeat(files, ({ key }) => key, (file) => row(file, actions))}
      </ul>`
    : nothing}
  <button type="button" class="button wide imp-more" data-preflight-act="more" @click=${pickMore}>${icon('plus')}继续选择</button>
  ${refused.length
    ? html`<div class="imp-refused" data-preflight-rejected>
        <strong>${told(`有 ${refused.length} 个文件无法导入`)}</strong>
        <ul>
          ${refused.map(({ name, why }) => html`<li><bdi>${name}</bdi><span>${why}</span></li>`)}
        </ul>
        <p>可继续选择其他文件，已通过检查的文件不会丢失。</p>
      </div>`
    : nothing}
  <div class="imp-section"><h3>导入后</h3></div>
  <button type="button" class="imp-option" role="switch" aria-checked=${wantsSummary} data-preflight-act="toggle-summary"
    @click=${actions.toggleSummary}>
    <span class="imp-text"><strong>生成纪要</strong><small>上传完成后自动整理</small></span>
    <span class="switch" aria-hidden="true"></span>
  </button>
  <p class="imp-note">${icon('check')}已存入Halvane，不改动手机中的原文件</p>
  <footer class="sheet-buttons">
    <button type="button" class="button" data-preflight-act="cancel" @click=${closePreflightSheet}>取消</button>
    <button type="button" class="button primary" data-preflight-act="confirm" ?disabled=${!isChecked(files)}
      @click=${actions.confirm}>导入 ${files.length} 个文件</button>
  </footer>
`;

/** True once all lengths are known: a file that is too long must not be uploaded. */
export const isChecked = (files: ChosenFile[]) => files.length > 0 && files.every(({ duration }) => duration !== undefined);

const row = (file: ChosenFile, { remove }: PreflightActions) => html`
  <li class="kx-imp-pre-row">
    <span class="imp-icon">${icon('microphone')}</span>
    <span class="imp-text">
      <strong><bdi>${file.name}</bdi></strong>
      <small>${sizeText(file)} · ${length(file)}</small>
    </span>
    <button type="button" class="icon-button" data-preflight-act="remove" aria-label="移除此文件"
      @click=${() => remove(file)}>${icon('close')}</button>
  </li>
`;

/** 48MB, 320KB, 12B */
function sizeText({ size }: ChosenFile): string {
  // Rounded to whole units: 1,572,864 bytes are 1.5 units and give 2MB, 327,680 bytes give 320KB.
  if (size >= 1_048_576) return `${Math.round(size / 1_048_576)}MB`;
  return size >= 1024 ? `${Math.round(size / 1024)}KB` : `${size}B`;
}

function length({ duration }: ChosenFile) {
  // Undefined means that the length is still being read, 0 that it couldn't be. A file with 0
  // doesn't block the import, for `isChecked` only waits for undefined ones.
  if (duration === undefined) return html`<span class="skeleton" aria-label="正在读取时长"></span>`;
  return duration > 0 ? fmtDur(duration) : '时长上传后识别';
}

/**
 * Runs directly in the click, for the browser's own picker needs the user gesture.
 */
const pickMore = () => imports.pick('preflight');

const SUPPORTED = [
  ['Android 手机录音', '系统录音机、可导出的通话录音'],
  ['Apple 设备导出文件', '语音备忘录及其他可读取音频'],
  ['其他常见录音文件', '录音卡片、会议设备和带音轨的视频；能否使用以上传后的服务端检测结果为准'],
] as const;

function showSupport(): void {
  // The button reads `help` only when clicked, after `openSheet` has returned. This sheet isn't
  // kept in `sheet`, so draws of the import sheet leave it alone.
  const help: Sheet = openSheet(
    { title: '支持的文件', sub: '系统会在上传后检查实际音频内容', name: 'import-support-help' },
    html`
      <ul class="imp-files">
        ${SUPPORTED.map(([name, examples]) => html`<li>
          <span class="imp-icon">${icon('document')}</span>
          <span class="imp-text"><strong>${name}</strong><small>${examples}</small></span>
        </li>`)}
      </ul>
      <p class="imp-note">${icon('check')}无法处理时保留来源文件并提示重选</p>
      <button type="button" class="button primary wide" data-support-act="ok" @click=${() => help.close()}>知道了</button>
    `,
  );
}
