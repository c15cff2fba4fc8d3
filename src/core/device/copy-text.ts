import { toast } from '../ui/toast';

/** Copies a text and shows the result as a toast. */
export async function copyText(text: string, done = '已复制', failed = '复制失败'): Promise<void> {
  toast((await copied(text)) ? done : failed);
}

/** Opens the system's share sheet, or copies the text where there is none. */
export async function shareText(text: string): Promise<void> {
  if (!navigator.share) return copyText(text);
  // The user has cancelled.
  await navigator.share({ text }).catch(() => undefined);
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
