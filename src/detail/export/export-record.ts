import { opener, publish, recordings, toast, type Recording } from '../../core';
import { saveFile } from '../../core/device/save-file';
import { API } from '../../net';
import { fileName } from './prefs';
import { readFile } from './read-file';

/** Saves the recording as Markdown, without asking for format or sections. */
export async function exportRecord(id: string): Promise<void> {
  try {
    const { status, body } = await readFile(API.recordExport(id));
    if (status !== 200) throw new Error(`HTTP ${status}`);
    await saveFile(new Blob([body], { type: 'text/markdown' }), fileName(recordings.get(id)?.title, 'md'));
    toast('已导出 markdown');
  } catch {
    toast('导出失败');
  }
}

/** The sheet is fetched when it is first opened. */
export const openExport = opener<[record: Recording]>(() => import('./export-sheet').then(({ openExportSheet }) => openExportSheet));

declare global {
  interface Window {
    __kxExportSheet: typeof openExport;
  }
}

publish({ __kxExportSheet: openExport });
