import { within } from '../../net';
import { plugin } from '../../shell';

/** The longest time that a shell may take for a file of hundreds of MB. Some never answer. */
const SAVE_MS = 2 * 60_000;

/**
 * Saves a file on the user's device. Web views ignore download links, so the shell writes the file to the phone's downloads
 * and may return its path.
 */
export async function saveFile(content: Blob, filename: string): Promise<{ path?: string }> {
  const shell = plugin('KestroNative');
  if (shell.has('saveFile')) {
    const file = { base64: await base64Of(content), filename, mime: content.type.split(';')[0]! };
    return (await within(SAVE_MS, shell.ask('saveFile', file), '手机没有确认文件已保存')) ?? {};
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

/** Rejects if there is no content. Browsers return none for a file of more than about 400 MB, and report no error. */
export function base64Of(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => {
      const [, base64] = (reader.result as string).split(',');
      if (base64) resolve(base64);
      else reject(new Error('empty export'));
    };
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(content);
  });
}
