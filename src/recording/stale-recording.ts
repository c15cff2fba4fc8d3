import { App, showError } from '../core';
import { injected } from '../shell';
import { finishStray } from './stopped';

/** The shell may still record for a page that is gone. The user decides: finish and send it, or just stop it. */
function checkForStaleRecording(): void {
  let running: { recording?: boolean; durSec?: number };
  try {
    running = JSON.parse(window.AndroidNative?.getCurrentLevel?.() ?? '{}') as typeof running;
  } catch {
    return;
  }
  if (!running.recording || App.recording) return;
  showError('stale', {
    subOverride: `系统检测到后台还有一段录音在跑（${running.durSec || '?'}s）。选"继续"会接管这段；"丢弃"会停掉它。`,
    onPrimary: () => void finishStray(),
    onClose: () => void injected()?.stopRecording?.().catch(() => undefined),
  });
}

export function installStaleCheck(): void {
  setTimeout(checkForStaleRecording, 1200);
}
