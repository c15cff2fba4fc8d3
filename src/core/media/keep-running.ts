/**
 * Has an audio engine run until the signal aborts. Without a user's gesture it stands still until the page is touched;
 * after a phone call or with another headset it may be enough to ask.
 */
export function keepRunning(context: AudioContext, signal: AbortSignal): void {
  const resume = () => {
    if (context.state !== 'running' && context.state !== 'closed') context.resume().catch(() => undefined);
  };
  resume();
  context.addEventListener('statechange', resume, { signal });
  document.addEventListener('visibilitychange', resume, { signal });
  for (const gesture of ['touchend', 'click']) document.addEventListener(gesture, resume, { capture: true, signal });
}
