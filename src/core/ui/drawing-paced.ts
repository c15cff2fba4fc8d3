/**
 * For what grows in many small pieces. The longer it takes to draw, the more rarely that is done: the page stays free
 * for the user. `signal`: nothing is drawn after it.
 */
export function drawingPaced(draw: () => void, signal?: AbortSignal): () => void {
  let waiting = 0;
  let tookMs = 0;
  const drawNow = () => {
    waiting = 0;
    const began = performance.now();
    draw();
    // The browser's share, which it would put off, counts too.
    void document.body.offsetHeight;
    tookMs = performance.now() - began;
  };
  signal?.addEventListener('abort', () => clearTimeout(waiting));
  return () => void (waiting ||= window.setTimeout(drawNow, Math.max(16, 3 * tookMs)));
}
