/*
 * Offers two ways out of a failed import: a primary action, which depends on whether the import
 * can be retried, and removal of the entry. Both buttons note their choice and close the sheet.
 * The promise is settled in `onClose` alone, so closing the sheet without a choice takes the same
 * path.
 */
import { html, nothing } from 'lit-html';
import { openSheet } from '../core/ui/sheet';
import type { ImportAction, ImportTaskView } from '../imports';
import './import-failure-sheet.css';

/** Explains why an import failed. Resolves with the chosen action; undefined if the sheet was closed. */
export function showImportFailure({ name, err, retryable, sourceKind }: ImportTaskView): Promise<ImportAction | undefined> {
  return new Promise((resolve) => {
    let chosen: ImportAction | undefined;
    const choose = (action: typeof chosen) => () => {
      // Must be set before closing, because `onClose` resolves with the value it finds here.
      // `sheet` is declared further down, but this listener runs on a click, when it has long been
      // assigned.
      chosen = action;
      sheet.close();
    };
    const next = retryable ? 'retry' : 'reselect';
    const sheet = openSheet(
      {
        title: retryable ? '上传失败' : '文件不可用',
        name: 'import-failure',
        onClose: () => resolve(chosen),
      },
      html`<div class="kx-import-failure">
        <strong><bdi>${name}</bdi></strong>
        <p>${err || (retryable ? '上传没有完成，请检查网络后重试。' : '没有识别到可处理的音轨。')}</p>
        ${sourceKind === 'pen' ? nothing : html`<small>只会删除 Odalen 暂存副本，不影响来源文件。</small>`}
        <button
          type="button"
          class="button primary wide"
          data-import-failure-act=${next}
          @click=${choose(next)}
        >
          ${retryable ? '重试' : '重新选择'}
        </button>
        <button type="button" class="button wide" data-import-failure-act="remove" @click=${choose('remove')}>移除记录</button>
      </div>`,
    );
  });
}
