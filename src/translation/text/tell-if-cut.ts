import { toast } from '../../core';

/** For `paste` events. Browsers leave out the end of a text that is too long for its field, without a word. */
export function tellIfCut({ currentTarget, clipboardData }: ClipboardEvent): void {
  const { value, selectionStart, selectionEnd, maxLength } = currentTarget as HTMLTextAreaElement;
  // The field counts a line end as one letter, also that of Windows.
  const pasted = clipboardData!.getData('text/plain').replaceAll('\r\n', '\n');
  const isCut = value.length - (selectionEnd - selectionStart) + pasted.length > maxLength;
  if (isCut) toast(`最多 ${maxLength} 字 · 粘贴的文字末尾没有放进来`, 4000);
}
