import { on, toast } from '../core';
import { offlineQueue } from '../pipeline';
import { currentRecording } from './current';
import { hasUnsavedSound } from './in-page/stored-sound';
import { tellStopped } from './warnings';

// The phone stays awake while the recording is in front, and its state is looked at when the user comes back.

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

/** A tap on the browser's back too many would end what is recorded here, or lose what a full disk has refused. */
function askBeforeLeaving(event: BeforeUnloadEvent): void {
  if (currentRecording()?.kind === 'web' || hasUnsavedSound() || offlineQueue.hasUnsaved()) event.preventDefault();
}

export function installBackground(): void {
  void keepScreenOn();
  addEventListener('beforeunload', askBeforeLeaving);
  let told = false;
  on('recording-changed', ({ recording }) => {
    if (recording) return void keepScreenOn();
    told = false;
    letScreenSleep();
  });
  document.addEventListener('visibilitychange', () => {
    const session = currentRecording();
    if (!session) return;
    if (!document.hidden) {
      void keepScreenOn();
      // The shell's warnings may not have reached a sleeping page, and its clock stood still.
      void session.recorder.lookAgain().then(() => tellStopped(session));
    } else if (!told && session.recorder.state === 'recording') {
      told = true;
      toast(session.kind === 'native' ? '已切到后台 · 原生录音继续中' : '已切到后台 · 请保持页面运行');
    }
  });
}
