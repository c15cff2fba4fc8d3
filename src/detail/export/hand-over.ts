import { toast } from '../../core';
import { downloadFile, saveFile } from '../../core/device/save-file';
import { plugin } from '../../shell';

// Delivery of an exported file. Each function resolves to false when the page alone still has the file.

/** Saves or shares the file, whichever this device supports, without asking. */
export async function handOver(file: File): Promise<boolean> {
  if (plugin('KestroNative').has('saveFile')) return keepFile(file);
  // Browsers refuse to share when the tap was too long ago.
  const share = () => navigator.share({ files: [file], title: file.name }).then(() => true, () => false);
  const isShared = navigator.canShare?.({ files: [file] }) && (await share());
  if (!isShared) downloadFile(file, file.name);
  toast('已下载 PDF');
  return true;
}

/** Saves the file among the downloads. */
export async function keepFile(file: File): Promise<boolean> {
  const isInShell = plugin('KestroNative').has('saveFile');
  try {
    const { path } = await saveFile(file, file.name);
    toast(isInShell ? `已保存到手机「${path || '下载'}」` : '已保存');
    return true;
  } catch {
    // The shell couldn't save the file; its web view may still handle a download link.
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
