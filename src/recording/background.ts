import { on, toast } from '../core';
import { uploadQueue } from '../pipeline';
import { currentRecording } from './current';
import { hasUnsavedSound } from './in-page/stored-sound';
import { warnIfStopped } from './warnings';

// Keeps the screen on while a recording is in the foreground, checks the recorder when the user returns, and asks
// before a closed page would lose sound.

let awake: WakeLockSentinel | null = null;

async function keepScreenOn(): Promise<void> {
  if (awake || document.hidden || !currentRecording()) return;
  const lock = await navigator.wakeLock?.request('screen').catch(() => null);
  if (!lock) return;
  if (awake || !currentRecording()) return void lock.release();
  awake = lock;
  lock.addEventListener('release', () => awake === lock && (awake = null));
}

function letScreenSleep(): void {
  void awake?.release();
  awake = null;
}

/** Leaving the page would end its recording, and lose sound that a full disk has refused. */
function askBeforeLeaving(event: BeforeUnloadEvent): void {
  if (currentRecording()?.kind === 'web' || hasUnsavedSound() || uploadQueue.hasUnsaved()) event.preventDefault();
}

export function installBackground(): void {
  void keepScreenOn();
  addEventListener('beforeunload', askBeforeLeaving);
  let hasWarned = false;
  on('recording-changed', ({ recording }) => {
    if (recording) return void keepScreenOn();
    hasWarned = false;
    letScreenSleep();
  });
  document.addEventListener('visibilitychange', () => {
    const session = currentRecording();
    if (!session) return;
    if (!document.hidden) {
      void keepScreenOn();
      // A suspended page may have missed the shell's warnings, and its clock has stopped.
      void session.recorder.check().then(() => warnIfStopped(session));
    } else if (!hasWarned && session.recorder.state === 'recording') {
      hasWarned = true;
      toast(session.kind === 'native' ? '已切到后台 · 原生录音继续中' : '已切到后台 · 请保持页面运行');
    }
  });
}
