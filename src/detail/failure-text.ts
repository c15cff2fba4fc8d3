import { recordings, toast } from '../core';
import type { ServiceError } from '../net';
import { within } from '../net/within';

const ASK_MS = 2000;

/**
 * `text`, unless the recording has been deleted elsewhere: then no retry will help, and the message says so. Reads the
 * recording, which also shows a change that the service has made without an answer.
 */
export async function failureText(id: string, text: string): Promise<string> {
  const isGone = await within(ASK_MS, recordings.read(id)).then(() => false, ({ code }: ServiceError) => code === 'NOT_FOUND');
  return isGone ? '这条录音已经在别处删除了' : text;
}

/** Silent for a recording that the user has deleted: the message would seem to be about the one on screen. */
export async function tellFailure(id: string, text: string): Promise<void> {
  if (recordings.get(id)) toast(await failureText(id, text));
}
