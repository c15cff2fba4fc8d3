import { on, toast } from '../core';
import { keepScreenOn } from '../core/device/keep-screen-on';
import { uploadQueue } from '../pipeline';
import { currentRecording } from './current';
import { hasUnsavedSound } from './in-page/stored-sound';
import { warnIfStopped } from './warnings';

// Keeps the screen on while a recording is in the foreground, checks the recorder when the user returns, and asks
// before a closed page would lose sound.

/** Leaving the page would end its recording, and lose sound that a full disk has refused. */
function askBeforeLeaving(event: BeforeUnloadEvent): void {
  if (currentRecording()?.kind === 'web' || hasUnsavedSound() || uploadQueue.hasUnsaved()) event.preventDefault();
}

export function installBackground(): void {
  addEventListener('beforeunload', askBeforeLeaving);
  let hasWarned = false;
  let screen: AbortController | undefined;
  const follow = (isRecording: boolean) => {
    if (isRecording && !screen) keepScreenOn((screen = new AbortController()).signal);
    if (isRecording) return;
    hasWarned = false;
    screen?.abort();
    screen = undefined;
  };
  follow(currentRecording() !== null);
  on('recording-changed', ({ recording }) => follow(Boolean(recording)));
  document.addEventListener('visibilitychange', () => {
    const session = currentRecording();
    if (!session) return;
    if (!document.hidden) {
      // A suspended page may have missed the shell's warnings, and its clock has stopped.
      void session.recorder.check().then(() => warnIfStopped(session));
    } else if (!hasWarned && session.recorder.state === 'recording') {
      hasWarned = true;
      toast(session.kind === 'native' ? '已切到后台 · 原生录音继续中' : '已切到后台 · 请保持页面运行');
    }
  });
}
