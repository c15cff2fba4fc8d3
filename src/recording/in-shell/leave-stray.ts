import { latestNative, listedRecordings, offlineQueue } from '../../pipeline';
import { injected } from '../../shell';
import { nativePayload } from './native-upload';
import { Nameless, stopShell } from './shell-recorder';

/** Nothing when the shell doesn't tell. */
const readyRecordings = () => listedRecordings().then((items) => items.filter(({ state }) => state === 'ready'), () => undefined);

/** Ends it for somebody who doesn't want it: it stays on the device, and only the user sends it. */
export async function leaveStray(seconds: number): Promise<void> {
  const readyBefore = readyRecordings();
  const info = await stopShell(seconds, injected()?.listRecoverable ? undefined : latestNative()).catch(async (error) => {
    if (!(error instanceof Nameless)) throw error;
    // The one that its list didn't have as a file before.
    const [before, after] = await Promise.all([readyBefore, readyRecordings()]);
    const ended = before && after?.find(({ id }) => !before.some((one) => one.id === id));
    return ended && { ...ended, durationSec: ended.durationSec ?? seconds };
  });
  // Which one it was can't be told: another must not be set aside in its place.
  if (!info) return;
  const { payload, owner } = nativePayload(info.id, info.durationSec, info);
  await offlineQueue.enqueue('native', payload, { owner, error: '没有上传', stopped: 'stopped' });
}
