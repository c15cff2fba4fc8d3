/*
 * Saves the export of a recording as a Markdown file and tells the user by toast whether that
 * worked. The whole text is read before `saveFile` gets it; a status other than 200, a network
 * error and a timeout all end in the same failure message.
 */
import { App, saveFile } from '../../core';
import { API } from '../../net';

export async function exportRecord(id: string): Promise<void> {
  try {
    // Only the active recording's title is at hand: for another one, or an empty title, the file
    // is named `record.md`.
    const title = (App.activeRecord?.id === id && App.activeRecord.title) || 'record';
    const text = await readFile(API.recordExport(id));
    await saveFile(new Blob([text], { type: 'text/markdown' }), `${title}.md`);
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
