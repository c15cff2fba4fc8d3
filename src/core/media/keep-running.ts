/**
 * Resumes a suspended audio context, until the signal aborts. Browsers suspend it without a user gesture, after a phone call,
 * or with a change of headset. `resume` may succeed only during the next gesture.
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
