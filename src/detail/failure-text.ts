import { recordings, toast } from '../core';
import { API, read, type ServiceError } from '../net';

const ASK_MS = 2000;

/** What to say after a failure: that all is still there, or may be tried again, isn't true of a deleted recording. */
export async function failureText(id: string, text: string): Promise<string> {
  const isGone = await read(API.record(id), { timeoutMs: ASK_MS }).then(() => false, ({ code }: ServiceError) => code === 'NOT_FOUND');
  return isGone ? '这条录音已经在别处删除了' : text;
}

/** Of what the user has deleted meanwhile there is nothing to say: it would seem to be about the recording shown now. */
export async function tellFailure(id: string, text: string): Promise<void> {
  if (recordings.get(id)) toast(await failureText(id, text));
}
