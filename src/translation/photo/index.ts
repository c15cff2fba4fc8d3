/*
 * Leads the user from the camera or the album through optional cropping to a picture with
 * translated, editable lines. `step` holds what is on the screen: `show` replaces it and `paint`
 * renders it. Two guards deal with work that finishes late: `camera` stops a stream that is no
 * longer wanted, and `runs` lets an answer be dropped once a newer picture, a retry or a retake
 * has begun. Closing the overlay aborts `signal`, which ends both and turns later calls of `paint`
 * into nothing.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { announce, icon, latest, LAYER, openOverlay, toast } from '../../core';
import { copyText } from '../../core/device/copy-text';
import { base64Of, saveFile } from '../../core/device/save-file';
import { grow } from '../../core/ui/growing-field';
import { screenHead } from '../../core/ui/screen-head';
import { noteOpening } from '../../core/ui/double-tap';
import { keepingFocus } from '../../core/ui/keeping-focus';
import { featureEnabled } from '../../net/features';
import { injected, plugin } from '../../shell';
import { onHoldKey } from '../hold-key';
import { pairPill } from '../pickers';
import { pickTextPair, textPair } from '../text/pair';
import { translateText } from '../translate-text';
import { loadPicture, showCamera, takePicture } from './camera';
import { composite } from './composite';
import { CropEditor } from './editor';
import { savePicture, translatePicture, type PhotoLine } from './lines';
import './photo.css';

/**
 * A step carries its own data, so moving on drops the editor or lines of the step before. `lines`
 * is empty while the work runs and after a failure; a line with an empty `dst` is one whose
 * translation failed.
 */
type Step =
  | { name: 'camera'; refused?: boolean }
  | { name: 'crop'; editor: CropEditor }
  | { name: 'picture'; picture: string; state: 'working' | 'done' | 'failed'; lines: PhotoLine[] };

/** Opens the translation of pictures over the current screen. `saved`: a picture has been added to the saved translations. */
export function openPhoto(saved: () => void, onClose: () => void): void {
  const { element, close, signal } = openOverlay({ name: 'od-photo', layer: LAYER.page, label: '拍照翻译', onClose });
  element.id = 'od-photo';
  let step: Step = { name: 'camera' };
  // Replaced at each start, because an aborted controller can't be used again.
  let camera = new AbortController();
  const runs = latest();
  // Looked up at each use: the element goes when another step is rendered, and the next camera
  // step gets a new one.
  const video = () => element.querySelector('video')!;

  const show = (next: Step) => {
    if (next.name !== step.name) noteOpening();
    step = next;
    // Coming back to the camera therefore needs `startCamera`, not just `show`.
    if (next.name !== 'camera') camera.abort();
    keepingFocus(element, paint);
  };

  // The finder is shown first, because `showCamera` needs the video element on the page. A hidden
  // page gets no camera here; the `visibilitychange` handler starts it on return.
  async function startCamera(): Promise<void> {
    camera.abort();
    show({ name: 'camera' });
    const own = (camera = new AbortController());
    if (document.hidden) return;
    try {
      await showCamera(video(), own.signal);
    } catch {
      // This start was overtaken, or the user has left the camera or hidden the page. Going on
      // would put the refusal over whatever is shown by now.
      if (own.signal.aborted) return;
      toast('相机不可用 · 可从相册选图');
      show({ name: 'camera', refused: true });
    }
  }

  const retake = () => {
    // Begun for its side effect alone: a translation still under way becomes outdated and can't
    // replace the finder.
    runs.begin();
    void startCamera();
  };

  // The picture is decoded before the editor is made, since the editor reads its natural size.
  // Without the feature, the picture goes straight to `translate`, which begins a run of its own.
  async function prepare(picture: string): Promise<void> {
    if (!featureEnabled('photo_editor_v1')) return translate(picture);
    const isNewest = runs.begin();
    try {
      const image = await loadPicture(picture);
      if (isNewest()) show({ name: 'crop', editor: new CropEditor(image, (part) => void translate(part), () => void startCamera()) });
    } catch {
      if (!isNewest()) return;
      toast('图片无法读取');
      void startCamera();
    }
  }

  // Also serves retries and changes of language, with the picture kept in `step`. An overtaken
  // request is not aborted, as `signal` ends with the overlay; its result is dropped.
  async function translate(picture: string): Promise<void> {
    const isNewest = runs.begin();
    // The user may be choosing others when the translation comes.
    const languages = { ...textPair };
    show({ name: 'picture', picture, state: 'working', lines: [] });
    try {
      const lines = await translatePicture(picture, signal);
      if (!isNewest()) return;
      show({ name: 'picture', picture, state: 'done', lines });
      savePicture(lines, languages, saved);
      announce(lines.map(({ dst }) => dst).join('\n'), textPair.tl);
    } catch {
      // The picture stays in the step, so that recognition can be tried again without a new photo.
      if (isNewest()) show({ name: 'picture', picture, state: 'failed', lines: [] });
    }
  }

  // Changes the line in place, so that `step.lines` holds the new text when `paint` runs. The
  // label of the key is fixed text in its template, which painting doesn't restore, so each
  // outcome writes it here.
  async function retranslate(line: PhotoLine, key: HTMLButtonElement): Promise<void> {
    // Typing is not written to `line.src`, so the field is the place to read it from.
    const text = key.closest('.od-ph-line')!.querySelector('textarea')!.value.trim();
    if (!text) return toast('请输入原文');
    key.disabled = true;
    key.textContent = '翻译中…';
    const languages = { ...textPair };
    try {
      const dst = await translateText(text, languages.sl, languages.tl, { signal });
      // Has to be read before the assignment fills `dst`. Translating a line anew that already had
      // a translation saves nothing again.
      const hadFailed = !line.dst;
      Object.assign(line, { src: text, dst });
      // A photo is saved when its last line has its translation. Another photo may be shown by now.
      if (hadFailed && step.name === 'picture' && step.lines.includes(line)) savePicture(step.lines, languages, saved);
      key.textContent = '重新翻译';
      paint();
      toast('已重新翻译');
    } catch {
      key.textContent = '重试';
      if (!signal.aborted) toast('翻译失败');
    }
    key.disabled = false;
  }

  // Draws the lines as they are at the tap, including those translated anew. Without lines, the
  // photo alone is saved. Trouble with drawing and with saving ends in the same message.
  async function save(picture: string, lines: PhotoLine[]): Promise<void> {
    try {
      const { path } = await saveFile(await composite(picture, lines), `odalen-photo-${Date.now()}.jpg`);
      toast(plugin('KestroNative').has('saveFile') ? `已保存到手机「${path || '下载'}」` : lines.length > 0 ? '已保存译文图片' : '已保存图片');
    } catch {
      toast('保存失败');
    }
  }

  async function choose({ target }: Event): Promise<void> {
    const input = target as HTMLInputElement;
    const [file] = input.files ?? [];
    // Emptied so that choosing the same file again still fires `change`. `file` has been taken out
    // before.
    input.value = '';
    if (!file) return;
    // Begun before the file is read, so that a photo or file chosen in the meantime wins over a
    // slow one.
    const isNewest = runs.begin();
    // A picture in the cloud can't be read without a network.
    const content = await base64Of(file).catch(() => undefined);
    if (!isNewest()) return;
    if (content) await prepare(`data:${file.type || 'image/jpeg'};base64,${content}`);
    else toast('图片无法读取');
  }

  const shoot = () => {
    const picture = takePicture(video());
    if (picture) void prepare(picture);
    else toast('相机未就绪 · 可从相册选图');
  };

  const changeLanguages = () => {
    // Compared at the end, so that leaving the pair as it was, or changing it back, sends no new
    // request.
    const before = `${textPair.sl}:${textPair.tl}`;
    pickTextPair('支持自动检测', paint, () => {
      paint();
      if (step.name !== 'picture' || before === `${textPair.sl}:${textPair.tl}`) return;
      toast('语言已切换 · 正在重新翻译');
      void translate(step.picture);
    });
  };

  // The video element stays after a refusal too, because `shoot` and the next start look for it.
  const finder = (refused = false) => html`
    <div class="od-ph-stage">
      <video id="od-ph-video" playsinline muted autoplay></video>
      ${refused
        ? html`<div class="od-ph-refused">${icon('blocked')}<strong>未开启相机权限</strong><span>相册导入仍可使用；从设置返回后会自动重新检查</span>
            <button type="button" class="button" @click=${openSettings}>打开设置</button></div>`
        : html`<i id="od-ph-frame"></i><p id="od-ph-tip">把要翻译的文字放进框内<small>菜单、路牌、说明书都可以 · 按下快门即翻译</small></p>`}
    </div>
    <div id="od-ph-ctrl">
      <label class="od-ph-album" aria-label="相册">${icon('image')}<input type="file" accept="image/*" @change=${choose} /></label>
      <button type="button" class="od-ph-shutter" aria-label="拍照" @click=${shoot}></button><span></span>
    </div>`;

  // The translation comes above its original, with an empty line between pairs. A line that failed
  // gives its original alone.
  const copyAll = (lines: PhotoLine[]) => copyText(lines.map(({ src, dst }) => [dst, src].filter(Boolean).join('\n')).join('\n\n'));

  // The original shows while the key is held. Leaving it, a cancelled touch and the loss of focus
  // end this too, since the release may then never reach the key.
  const result = ({ picture, state, lines }: Extract<Step, { name: 'picture' }>) => html`
    <div class="od-ph-stage">
      <img class="od-ph-shot" src=${picture} alt="" />
      <div id="od-ph-result">${state === 'done' && lines.length > 0 ? lines.map(lineView) : pill(state)}</div>
      ${lines.length > 0 ? html`<button type="button" class="chip od-hold od-ph-peek" @contextmenu=${(event: Event) => event.preventDefault()}
        @pointerdown=${() => element.classList.add('peeks')} @pointerup=${unpeek} @pointerleave=${unpeek} @pointercancel=${unpeek}
        @keydown=${onHoldKey(() => element.classList.add('peeks'))} @keyup=${onHoldKey(unpeek)} @blur=${unpeek}>按住看原图</button>` : nothing}
    </div>
    <div id="od-ph-acts" class=${state}>
      ${state === 'working' || lines.length > 0 ? html`<button type="button" class="button" @click=${() => copyAll(lines)}>复制全文</button>` : nothing}
      <button type="button" class="button" @click=${() => save(picture, lines)}>保存图片</button>
      <button type="button" class="button" @click=${() => translate(picture)}>重试识别</button>
      <button type="button" class="button primary" @click=${retake}>换图/重拍</button>
    </div>`;

  const unpeek = () => element.classList.remove('peeks');

  // The notice of a failure is not in the target language, so `lang` is left out for it, as it is
  // for `auto`, which names no language.
  const lineView = (line: PhotoLine, index: number): TemplateResult => html`<article class="od-ph-line">
    <button type="button" class="dst" lang=${line.dst ? textPair.tl : nothing} title="复制译文" ?disabled=${!line.dst}
      @click=${() => copyText(line.dst)}>${line.dst || '翻译失败 · 原文已保留'}</button>
    <textarea rows="1" lang=${textPair.sl === 'auto' ? nothing : textPair.sl} aria-label="编辑第${index + 1}行原文"
      .value=${line.src} @input=${({ currentTarget }: Event) => grow(currentTarget as HTMLElement)}></textarea>
    <div class="desk-acts"><button type="button" class="chip" @click=${() => copyText(line.src)}>复制原文</button>
      <button type="button" class="chip"
        @click=${({ currentTarget }: Event) => retranslate(line, currentTarget as HTMLButtonElement)}>重新翻译</button></div>
  </article>`;

  // Answers may still arrive after closing, hence the first test. The crop canvas and the heights
  // of the fields come after `render`, because they need the elements on the page.
  function paint(): void {
    if (signal.aborted) return;
    render(
      html`${screenHead({ title: '拍照翻译', back: close, actions: pairPill(textPair.sl, textPair.tl, changeLanguages) })}
        ${step.name === 'camera' ? finder(step.refused) : step.name === 'crop' ? step.editor.view() : result(step)}`,
      element,
    );
    if (step.name === 'crop') step.editor.draw(element.querySelector('canvas')!);
    element.querySelectorAll('textarea').forEach(grow);
  }

  signal.addEventListener('abort', () => {
    camera.abort();
    // Makes a waiting run outdated, so that it neither shows nor saves anything after closing.
    runs.begin();
  });
  // The canvas of the crop editor has to be drawn in its new size.
  addEventListener('resize', paint, { signal });
  document.addEventListener('visibilitychange', () => {
    // Hiding the page releases the camera. The return also starts it after a refusal, so a
    // permission granted in the settings takes effect.
    if (document.hidden) camera.abort();
    else if (step.name === 'camera') void startCamera();
  }, { signal });
  // Comes last, because it paints at once and the templates above are constants that can't be used
  // before they are set.
  void startCamera();
}

/**
 * `done` arrives here without lines, as `result` shows them itself when there are some.
 */
function pill(state: 'working' | 'done' | 'failed'): TemplateResult {
  if (state === 'working') return html`<p class="od-ph-pill"><span class="od-spin"></span>识别翻译中…</p>`;
  return html`<p class="od-ph-pill" role="alert">${state === 'failed' ? '识别失败 · 图片已保留，可只重试识别' : '未识别到可读文字 · 未发起翻译或保存'}</p>`;
}

/**
 * Tries `injected` first, then the plugin. If neither offers the call, or the one chosen fails,
 * the user is told what to allow.
 */
function openSettings(): void {
  const shell = plugin('KestroNative');
  const failed = () => toast('请在系统设置中允许 Odalen 使用相机');
  if (injected.has('openAppSettings')) injected.ask('openAppSettings').catch(failed);
  else if (shell.has('openAppSettings')) shell.ask('openAppSettings').catch(failed);
  else failed();
}
