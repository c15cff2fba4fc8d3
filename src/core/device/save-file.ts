import { plugin } from '../../shell';

/**
 * Saves a file on the user's device. Web views ignore download links, so the shell writes the file to the phone's downloads
 * and may return its path.
 */
export async function saveFile(content: Blob, filename: string): Promise<{ path?: string }> {
  const shell = plugin('KestroNative');
  if (shell.has('saveFile')) {
    return (await shell.ask('saveFile', { base64: await base64Of(content), filename, mime: content.type.split(';')[0]! })) ?? {};
  }
  downloadFile(content, filename);
  return {};
}

/** Lifetime of the download's address: older iPhones read the file only after the user has confirmed the download. */
const ANSWER_MS = 60_000;

/** Saves a file with a download link. */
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
