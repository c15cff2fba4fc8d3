import { App } from '../../core';
import { API } from '../../net';
import { plugin } from '../../shell';

export async function exportRecord(id: string): Promise<void> {
  try {
    const title = (App.activeRecord?.id === id && App.activeRecord.title) || 'record';
    await saveFile(await readFile(API.recordExport(id)), `${title}.md`);
    App._toast('已导出 markdown');
  } catch {
    App._toast('导出失败');
  }
}

const READ_MS = 120_000;

/** Inside the shell an attachment read with `fetch` is cut off. */
function readFile(address: string): Promise<Blob> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open('GET', address);
    request.responseType = 'blob';
    request.timeout = READ_MS;
    request.onload = () => (request.status === 200 ? resolve(request.response as Blob) : reject(new Error(`HTTP ${request.status}`)));
    request.onerror = request.ontimeout = () => reject(new Error('unreadable'));
    request.send();
  });
}

/** The shell writes into the phone's downloads, where its web view would ignore a download link. */
async function saveFile(content: Blob, filename: string): Promise<void> {
  const shell = plugin('KestroNative');
  if (shell?.saveFile) {
    await shell.saveFile({ base64: await base64Of(content), filename, mime: 'text/markdown' });
    return;
  }
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = filename;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), 1000);
}

function base64Of(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve((reader.result as string).split(',')[1] ?? '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(content);
  });
}
