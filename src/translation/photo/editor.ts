/*
 * Previews a picture with a crop area and hands the chosen part on as a JPEG data address. The
 * handlers in `view` work on the canvas that `draw` stores, so they depend on a first `draw`. From
 * then on a drag, a slider or a turn replaces the crop through `change`, which redraws the canvas
 * without rendering the markup. `paint` serves both the preview and the final cut, so the two turn
 * the picture in the same way.
 */
import { html, type TemplateResult } from 'lit-html';
import { changeCrop, cutOf, FULL_CROP, turnCrop, turnedSize, type Crop, type Place } from './crop';

/** Lets the user turn and crop a picture. */
export class CropEditor {
  /**
   * Replaced and never altered in place, as it starts out as the shared `FULL_CROP`.
   */
  private crop: Crop = FULL_CROP;
  private canvas: HTMLCanvasElement | undefined;

  constructor(
    private readonly image: HTMLImageElement,
    private readonly done: (picture: string) => void,
    private readonly chooseAnother: () => void,
  ) {}

  /**
   * Capturing the pointer lets a drag go on outside the canvas, and a mouse that merely hovers
   * moves nothing. The sliders stay right without a new rendering, because a turn or a drag leaves
   * `cw` and `ch` as they are.
   */
  readonly view = (): TemplateResult => html`
    <canvas class="od-ph-crop" aria-label="图片裁剪预览" @pointerdown=${(event: PointerEvent) => {
      this.canvas!.setPointerCapture(event.pointerId);
      this.drag(event);
    }} @pointermove=${(event: PointerEvent) => this.canvas!.hasPointerCapture(event.pointerId) && this.drag(event)}></canvas>
    <div class="od-ph-edit">
      <button type="button" class="icon-button" aria-label="向左旋转" @click=${() => this.change(turnCrop(this.crop, 270))}>↶</button>
      ${this.slider('裁剪宽度', 'cw')}${this.slider('裁剪高度', 'ch')}
      <button type="button" class="icon-button" aria-label="向右旋转" @click=${() => this.change(turnCrop(this.crop, 90))}>↷</button>
      <button type="button" class="button" @click=${this.chooseAnother}>重新选择</button>
      <button type="button" class="button primary" @click=${() => this.done(this.cut())}>使用此区域</button>
    </div>`;

  /** To be called once the view is on the page. */
  draw(canvas: HTMLCanvasElement): void {
    this.canvas = canvas;
    const { width, height } = canvas.getBoundingClientRect();
    const ratio = Math.min(2, devicePixelRatio || 1);
    // Setting the size also empties the canvas and resets the pen. It has to come before `place`,
    // which reads it.
    canvas.width = Math.max(1, width * ratio);
    canvas.height = Math.max(1, height * ratio);
    const pen = canvas.getContext('2d')!;
    const place = this.place();
    this.paint(pen, place);
    const { cx, cy, cw, ch } = this.crop;
    const [x, y] = [place.x + (cx - cw / 2) * place.width, place.y + (cy - ch / 2) * place.height];
    pen.fillStyle = 'rgb(0 0 0 / 48%)';
    pen.beginPath();
    pen.rect(0, 0, canvas.width, canvas.height);
    pen.rect(x, y, cw * place.width, ch * place.height);
    // With the even-odd rule, the inner rectangle lies in both paths and stays clear, so just the
    // surroundings are darkened.
    pen.fill('evenodd');
    pen.strokeStyle = '#fff';
    pen.lineWidth = Math.max(2, ratio);
    pen.strokeRect(x, y, cw * place.width, ch * place.height);
  }

  private slider(name: string, side: 'cw' | 'ch'): TemplateResult {
    const slide = ({ target }: InputEvent) => {
      const share = Number((target as HTMLInputElement).value) / 100;
      this.change(changeCrop(this.crop, { [side]: share }));
    };
    return html`<input type="range" min="45" max="100" .value=${String(this.crop[side] * 100)} aria-label=${name} @input=${slide} />`;
  }

  private change(crop: Crop): void {
    this.crop = crop;
    this.draw(this.canvas!);
  }

  private drag({ offsetX, offsetY }: PointerEvent): void {
    const { x, y, width, height } = this.place();
    // The pointer is measured in CSS pixels, `place` in canvas pixels. On a canvas 300 wide and
    // drawn with 600, an offset of 150 becomes 300. Shares outside the picture are pulled back by
    // `changeCrop`.
    const ratio = this.canvas!.width / this.canvas!.getBoundingClientRect().width;
    this.change(changeCrop(this.crop, { cx: (offsetX * ratio - x) / width, cy: (offsetY * ratio - y) / height }));
  }

  /** The place of the turned picture in the canvas. */
  private place(): Place {
    const { width: room, height: tall } = this.canvas!;
    const turned = turnedSize(sizeOf(this.image), this.crop);
    // The smaller scale lets the whole picture fit: 4000 × 3000 in a canvas of 800 × 800 is scaled
    // by 0.2 to 800 × 600 and begins at y = 100.
    const scale = Math.min(room / turned.width, tall / turned.height);
    const [width, height] = [turned.width * scale, turned.height * scale];
    return { x: (room - width) / 2, y: (tall - height) / 2, width, height };
  }

  private paint(pen: CanvasRenderingContext2D, { x, y, width, height }: Place): void {
    const { rotation } = this.crop;
    // `drawImage` works along the axes of the unturned picture, so a quarter turn exchanges the
    // sides.
    const [wide, high] = rotation % 180 ? [height, width] : [width, height];
    pen.save();
    pen.translate(x + width / 2, y + height / 2);
    pen.rotate((rotation * Math.PI) / 180);
    pen.drawImage(this.image, -wide / 2, -high / 2, wide, high);
    pen.restore();
  }

  private cut(): string {
    const { x, y, width, height, sent } = cutOf(sizeOf(this.image), this.crop);
    const turned = turnedSize(sizeOf(this.image), this.crop);
    const result = document.createElement('canvas');
    Object.assign(result, sent);
    const pen = result.getContext('2d')!;
    // Must precede `paint`, which draws in pixels of the turned picture, shifted so that the
    // corner of the area falls on 0, 0. For 4000 × 3000 and `FULL_CROP`, the area is 3680 × 2760
    // at 160, 120, and is sent as 1600 × 1200.
    pen.scale(sent.width / width, sent.height / height);
    this.paint(pen, { x: -x, y: -y, ...turned });
    return result.toDataURL('image/jpeg', 0.88);
  }
}

const sizeOf = ({ naturalWidth, naturalHeight }: HTMLImageElement) => ({ width: naturalWidth, height: naturalHeight });
