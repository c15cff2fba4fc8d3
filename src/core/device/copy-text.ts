import { toast } from '../ui/toast';

/** Copies a text and shows the result as a toast. */
export async function copyText(text: string, done = '已复制', failed = '复制失败'): Promise<void> {
  toast((await copied(text)) ? done : failed);
}

/** Copies a text; false when that failed. Some web views have `navigator.clipboard` but refuse its use. */
export async function copied(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copiedBySelection(text);
  }
}

/** Copies by `execCommand`. The text field is put into the topmost overlay, because overlays keep the focus inside. */
function copiedBySelection(text: string): boolean {
  const focused = document.activeElement as HTMLElement | null;
  const field = document.createElement('textarea');
  field.className = 'visually-hidden';
  field.value = text;
  (focused?.closest('[data-kx-overlay]') ?? document.querySelector('main')!).append(field);
  field.select();
  const done = document.execCommand('copy');
  field.remove();
  focused?.focus({ preventScroll: true });
  return done;
}
