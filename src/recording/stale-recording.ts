import { App, showError } from '../core';
import { isStarting } from './recording';
import { finishStray, leaveStray, recorderEnds } from './stopped';

/** The shell may still record for a page that is gone. The user decides: finish and send it, or just stop it. */
function checkForStaleRecording(): void {
  let running: { recording?: boolean; durSec?: number };
  try {
    running = JSON.parse(window.AndroidNative?.getCurrentLevel?.() ?? '{}') as typeof running;
  } catch {
    return;
  }
  if (!running.recording || App.recording || isStarting() || recorderEnds()) return;
  showError('stale', {
    subOverride: `系统检测到后台还有一段录音在跑（${running.durSec || '?'}s）。选"继续"会接管这段；"丢弃"会停掉它。`,
    // A recording that was begun meanwhile is none of this card's business.
    onPrimary: () => void (App.recording || finishStray(running.durSec ?? 0)),
    onClose: () => void (App.recording || leaveStray(running.durSec ?? 0).catch(() => undefined)),
  });
}

export function installStaleCheck(): void {
  setTimeout(checkForStaleRecording, 1200);
}
