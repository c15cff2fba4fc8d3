import { API, read, type ServiceError } from '../net';

const ASK_MS = 2000;

/** What to say after a failure: that all is still there, or may be tried again, isn't true of a deleted recording. */
export async function failureText(id: string, text: string): Promise<string> {
  const isGone = await read(API.record(id), { timeoutMs: ASK_MS }).then(() => false, ({ code }: ServiceError) => code === 'NOT_FOUND');
  return isGone ? '这条录音已经在别处删除了' : text;
}
