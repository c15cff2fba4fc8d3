/*
 * Draws a single upload button and hands the picked file to `imports.handleFiles`, which asks for
 * confirmation, unless its size or extension rules it out.
 */
import { html } from 'lit-html';
import { icon, toast, type Visit } from '../../core';
import { keepDrawn } from '../../core/legacy/drawn';
import { imports } from '..';
import { extensionOf } from '../task';

const MAX_BYTES = 30 * 1_048_576;
const EXTENSIONS = 'm4a mp4 aac acc mp3 wav amr awb 3gp 3gpp 3ga ogg oga opus webm qta mov qt caf aif aiff flac wma ts m2ts 3g2'.split(' ');

/** The import of a single small file. The picker offers only known audio and video formats. */
export function enter(visit: Visit): void {
  const choose = (event: Event) => {
    const input = event.target as HTMLInputElement;
    const file = input.files?.[0];
    if (!file) return;
    // A name without a dot passes with an empty extension; only an extension that is present and
    // unlisted is refused.
    const extension = file.name.includes('.') ? extensionOf(file.name).toLowerCase() : '';
    if (file.size > MAX_BYTES) toast('音频超过 30MB，请压缩或裁剪后再导入');
    else if (extension && !EXTENSIONS.includes(extension)) toast('没有识别到有效音轨，原文件不会被修改');
    else void imports.handleFiles([file]);
    // Else picking the same file again, for example after a refusal, would fire no change event.
    input.value = '';
  };
  const accept = `audio/*,${EXTENSIONS.map((extension) => `.${extension}`).join()}`;
  keepDrawn(visit, () => html`<label class="button wide">${icon('upload')}导入音频
    <input class="visually-hidden" type="file" accept=${accept} @change=${choose} />
  </label>`);
}
