import { isOwn, uploadQueue } from '../pipeline';
import { strayRecording } from './in-shell/stray';

/** What the sign-in form tells a user whose session has ended about their recordings; undefined for nothing. */
export async function textAtSignIn(): Promise<string | undefined> {
  const stray = await strayRecording();
  if (stray && isOwn(stray.owner)) return '录音还在进行 · 登录后可以继续';
  return (await uploadQueue.summary()).pending > 0 ? '录音已保存至本机 · 登录后自动上传' : undefined;
}
