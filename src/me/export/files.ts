import type { Recording } from '../../core';
import { saveFile } from '../../core/device/save-file';
import { wellFormed } from '../../core/records/well-formed';
import { API, dataOf, dataOwner, holdReload, loadTokens, userSignal } from '../../net';
import { allRecordings, readEach, readPatiently } from './read-all';

export type Format = 'md' | 'json';

/** The exported recordings. Without a choice, all data of the account. */
interface Choice {
  format: Format;
  records?: Recording[];
}

const SEPARATOR = '\n\n---\n\n';

/** The content of a file, and the word for it in the file's name. */
interface Contents {
  word: string;
  content: string | Blob;
  /** The number of recordings that couldn't be read. */
  unread?: number;
}

type Progress = (text: string) => void;

const underWay = new Map<string, Promise<number>>();

/**
 * Makes the file and saves it. Resolves to the number of recordings that couldn't be read. It may take minutes, so repeated
 * requests for the same file share one export.
 */
export function exportData(choice: Choice, progress: Progress = () => undefined): Promise<number> {
  const wish = JSON.stringify([dataOwner(), choice.format, choice.records?.map(({ id }) => id)]);
  const file = underWay.get(wish) ?? makeFile(choice, progress).finally(() => underWay.delete(wish));
  underWay.set(wish, file);
  return file;
}

async function makeFile({ format, records }: Choice, progress: Progress): Promise<number> {
  const release = holdReload('export');
  const signal = userSignal();
  try {
    const {
      word,
      content,
      unread = 0,
    } = await (format === 'md' ? minutesOf(records, progress) : records ? wholeRecordings(records, progress) : wholeAccount());
    signal.throwIfAborted();
    // Minutes that were refused after the end of the session would be missing in the file.
    if (!loadTokens().access) throw new Error('登录已过期，没有导出');
    await save(word, format, content);
    return unread;
  } catch (error) {
    // After a sign-out, the device may belong to somebody else.
    throw signal.aborted ? new Error('已退出登录，没有导出') : error;
  } finally {
    release();
  }
}

async function wholeAccount(): Promise<Contents> {
  const content = await readPatiently(API.accountExport);
  if (content.size === 0) throw new Error('empty export');
  return { word: 'data', content };
}

/** The recordings with what the list leaves out, such as the transcript. One that can't be read stays as it is listed. */
async function wholeRecordings(listed: Recording[], progress: Progress): Promise<Contents> {
  const texts = await readEach(listed.map(({ id }) => API.record(id)), countingTo(listed.length, progress));
  let unread = 0;
  const records = listed.map((item, index) => {
    try {
      return { ...item, ...wellFormed(dataOf<Recording>(200, texts[index] ?? '')) };
    } catch {
      unread++;
      return item;
    }
  });
  if (unread === listed.length) throw new Error('录音全文暂时无法读取，请稍后重试');
  return { word: '录音数据', content: JSON.stringify({ exported_at: new Date().toISOString(), records }, null, 2), unread };
}

const countingTo = (total: number, progress: Progress) => (done: number) =>
  progress(`已读取 ${done} / ${total} 条${navigator.onLine ? '' : '，联网后继续'}`);

async function minutesOf(chosen: Recording[] | undefined, progress: Progress): Promise<Contents> {
  const ids = (chosen ?? (await allRecordings())).map(({ id }) => id);
  if (ids.length === 0) throw new Error('暂无可导出的纪要');
  const texts = await readEach(ids.map(API.recordExport), countingTo(ids.length, progress));
  const unread = texts.filter((text) => text === undefined).length;
  // An export of selected recordings must be complete.
  if (chosen && unread > 0) throw new Error('有纪要暂时无法读取');
  const content = texts.filter(Boolean).join(SEPARATOR);
  if (!content) throw new Error(unread > 0 ? '纪要暂时无法读取，请稍后重试' : '导出内容为空');
  return { word: chosen ? '纪要' : 'summaries', content, unread };
}

/** odalen-data-20260501.json, with the day on this device. */
function save(word: string, format: Format, content: string | Blob) {
  const now = new Date();
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0')).join('');
  const type = format === 'md' ? 'text/markdown;charset=utf-8' : 'application/json;charset=utf-8';
  return saveFile(new Blob([content], { type }), `odalen-${word}-${day}.${format}`);
}
