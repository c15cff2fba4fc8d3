import { toast } from '../../core';
import { downloadFile, saveFile } from '../../core/device/save-file';
import { plugin } from '../../shell';

// How a finished file reaches the user. Each way resolves to false when the file is still only in the page.

/** Without a question: the phone's own way, whichever it is. */
export async function handOver(file: File): Promise<boolean> {
  if (plugin('KestroNative')?.saveFile) return keepFile(file);
  // Sharing is refused when the tap that led here is long past.
  const isShared = navigator.canShare?.({ files: [file] }) && (await navigator.share({ files: [file], title: file.name }).then(() => true, () => false));
  if (!isShared) downloadFile(file, file.name);
  toast('已下载 PDF');
  return true;
}

/** Into the phone's downloads, or the browser's. */
export async function keepFile(file: File): Promise<boolean> {
  const isInShell = Boolean(plugin('KestroNative')?.saveFile);
  try {
    const { path } = await saveFile(file, file.name);
    toast(isInShell ? `已保存到手机「${path || '下载'}」` : '已保存');
    return true;
  } catch {
    // The shell refused; its web view may still know what to do with a link.
    downloadFile(file, file.name);
    return false;
  }
}

export async function shareFile(file: File): Promise<boolean> {
  if (!navigator.canShare?.({ files: [file] })) {
    toast('当前环境不支持系统分享，已保存到本地');
    return keepFile(file);
  }
  try {
    await navigator.share({ files: [file], title: file.name });
    return true;
  } catch (error) {
    if ((error as Error).name === 'AbortError') return true;
    toast('系统分享没能打开，已改为保存到本地');
    return keepFile(file);
  }
}
