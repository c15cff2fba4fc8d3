const AT_LATEST_MS = 200;

/** Settles once what has just been drawn is on the screen. A page that nobody sees paints nothing and goes on by the clock. */
export const afterPaint = () => new Promise<void>((resolve) => {
  requestAnimationFrame(() => setTimeout(resolve));
  setTimeout(resolve, AT_LATEST_MS);
});
