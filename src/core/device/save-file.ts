import { plugin } from '../../shell';

/**
 * Hands a file to the user. The shell writes into the phone's downloads, where its web view would ignore a download
 * link, and may tell the place.
 */
export async function saveFile(content: Blob, filename: string): Promise<{ path?: string }> {
  const shell = plugin('KestroNative');
  if (shell?.saveFile) return shell.saveFile({ base64: await base64Of(content), filename, mime: content.type.split(';')[0]! });
  downloadFile(content, filename);
  return {};
}

/** An iPhone asks before it saves, and older ones read the file only after the answer. */
const ANSWER_MS = 60_000;

/** The browser's own way. */
export function downloadFile(content: Blob, filename: string): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = filename;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), ANSWER_MS);
}

export function base64Of(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve((reader.result as string).split(',')[1] ?? '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(content);
  });
}
