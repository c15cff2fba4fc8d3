/**
 * Throttles `draw` for content that grows in small pieces. The pause grows with the time that drawing takes, so that the page
 * stays responsive. Nothing is drawn after `signal` aborts.
 */
export function drawingPaced(draw: () => void, signal?: AbortSignal): () => void {
  let waiting = 0;
  let tookMs = 0;
  const drawNow = () => {
    waiting = 0;
    const began = performance.now();
    draw();
    // Forces the layout, so that its time is measured too.
    void document.body.offsetHeight;
    tookMs = performance.now() - began;
  };
  signal?.addEventListener('abort', () => clearTimeout(waiting));
  return () => void (waiting ||= window.setTimeout(drawNow, Math.max(16, 3 * tookMs)));
}
