import { toast } from '../core';
import { saveFile } from '../core/device/save-file';
import { fetchFile } from '../net';
import { recoverableRecordings, soundAddress, soundFile, uploadQueue, type QueuedUploadSummary } from '../pipeline';
import { plugin, type RecoverableSession } from '../shell';

// Exports the audio of recordings that the service doesn't have yet, or will never accept.

declare global {
  interface Window {
    /** Defined by shells that can export the audio of their recordings. */
    __kxExportNativeAudio?: (session: RecoverableSession) => unknown;
  }
}

export async function exportQueued({ id, type, nativeId }: QueuedUploadSummary): Promise<void> {
  if (type === 'web') return save(await uploadQueue.soundOf(id));
  return exportNative((await recoverableRecordings()).find((session) => session.id === nativeId));
}

export async function exportNative(session: RecoverableSession | undefined): Promise<void> {
  if (session && window.__kxExportNativeAudio) return void (await window.__kxExportNativeAudio(session));
  const address = session && soundAddress(session);
  if (!address) return toast('这个版本还不支持导出，原音仍在本机');
  const { title = '本机录音', startedAt = Date.now(), ext = 'wav' } = session;
  const sound = await fetchFile(address).then((response) => (response.ok ? response.blob() : undefined), () => undefined);
  await save(sound && soundFile(sound, title, startedAt, ext));
}

async function save(file: File | undefined): Promise<void> {
  if (!file) return toast('导出失败，请稍后再试');
  const saved = await saveFile(file, file.name).catch(() => undefined);
  if (!saved) return toast('导出失败，原音仍在本机');
  // Browsers within apps may ignore downloads, and the button beside deletes the only copy.
  if (!plugin('KestroNative').has('saveFile')) return toast('已开始下载 · 删除前请先打开文件确认', 5000);
  toast(saved.path ? `已保存到手机「${saved.path}」` : '已保存');
}
