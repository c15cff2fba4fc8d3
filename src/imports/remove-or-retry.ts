import { recordings, reprocess, toast, withLoaderBar } from '../core';
import { within, type ServiceError } from '../net';
import { UNKNOWN } from '../pipeline';
import { endMended } from './end-mended';
import { followWork, waitFor } from './follow-work';
import { fileOf } from './held-files';
import { dropUpload, sendAgain } from './page-uploads';
import { cancelInShell, claimInShell, retryInShell } from './shell-importer';
import { ERRORS, projectUserState, type ImportTask } from './task';
import { changeTask, isListed, removeTask } from './task-list';

/** Removes the task and the app's copy of the file. The source file and a finished record stay. */
export async function remove(task: ImportTask): Promise<void> {
  if (task.native) {
    try {
      await cancelInShell(task.nativeId);
    } catch (error) {
      // The shell still lists the import: its task would come back.
      return toast((error as Error).message || '取消导入失败');
    }
  }
  removeTask(task);
  if (!task.native) await dropUpload(task);
}

/** Repeats the failed step only: a file that the service has isn't uploaded again. */
export async function retryImport(task: ImportTask): Promise<void> {
  if (task.owner === UNKNOWN) return claimInShell(task);
  const makesAnew = task.native || task.state === 'transcribe_failed';
  if (task.recId && makesAnew && !(await isStillFailed(task, task.recId))) return;
  if (task.native) return retryInShell(task);
  if (task.state === 'upload_failed') {
    return (await fileOf(task)) ? sendAgain(task) : toast('原文件引用已失效，请重新选择导入');
  }
  if (!task.recId) return;
  if (task.state === 'transcribe_failed') return makeAnew(task, task.recId);
  // The pending queue requests missing minutes.
  waitFor(task, { id: task.recId });
}

const CHECK_MS = 10_000;

/** Asks the service before everything is made anew, perhaps over the user's corrections on another device. */
async function isStillFailed(task: ImportTask, recId: string): Promise<boolean> {
  const reading = withLoaderBar('正在检查', within(CHECK_MS, recordings.read(recId)));
  const failure = await reading.then(endMended, (error: ServiceError) => error);
  if (failure && failure.code !== 'NOT_FOUND') {
    toast('网络不稳，请稍后再试');
    return false;
  }
  // Meanwhile, the user may have removed the import, or tapped again.
  return isListed(task) && projectUserState(task) === 'failed';
}

async function makeAnew(task: ImportTask, recId: string): Promise<void> {
  changeTask(task, { state: 'transcribing', pct: 8, err: '' });
  try {
    followWork(task, await reprocess(recId, 'everything'));
  } catch (error) {
    const err = error instanceof TypeError ? ERRORS.transcriptNetwork : ERRORS.transcript;
    changeTask(task, { state: 'transcribe_failed', err });
  }
}
