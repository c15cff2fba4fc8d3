import { toast } from '../ui/toast';

/** Copies a text and says whether that worked. */
export async function copyText(text: string, done = '已复制', failed = '复制失败'): Promise<void> {
  toast((await copied(text)) ? done : failed);
}

/** Through the system's share sheet, or by copying where there is none. */
export async function shareText(text: string): Promise<void> {
  if (!navigator.share) return copyText(text);
  // Refused or cancelled: the user knows.
  await navigator.share({ text }).catch(() => undefined);
}

/** Copies a text without a word. False when that failed. Some web views have a clipboard and refuse its use. */
export async function copied(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copiedBySelection(text);
  }
}

/** An overlay keeps the focus inside, so the field stands in the topmost one. */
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
