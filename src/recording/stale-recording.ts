import { App, showError } from '../core';
import { injected } from '../shell';

/** The shell may still record for a page that is gone. The user decides: finish and send it, or just stop it. */
function checkForStaleRecording(): void {
  let running: { recording?: boolean; durSec?: number };
  try {
    running = JSON.parse(window.AndroidNative?.getCurrentLevel?.() ?? '{}') as typeof running;
  } catch {
    return;
  }
  if (!running.recording || App.recording) return;
  const stop = async () => injected()?.stopRecording?.().catch(() => undefined);
  showError('stale', {
    subOverride: `系统检测到后台还有一段录音在跑（${running.durSec || '?'}s）。选"继续"会接管这段；"丢弃"会停掉它。`,
    onPrimary: async () => {
      const info = await stop();
      if (info?.id) await App._uploadNative(info.id, info.durationSec ?? 0, info);
      else showError('stop-fail');
    },
    onClose: () => void stop(),
  });
}

export function installStaleCheck(): void {
  setTimeout(checkForStaleRecording, 1200);
}
