const AT_LATEST_MS = 200;

/** Settles after the next paint; by a timer in a hidden page, which doesn't paint. */
export const afterPaint = () => new Promise<void>((resolve) => {
  requestAnimationFrame(() => setTimeout(resolve));
  setTimeout(resolve, AT_LATEST_MS);
});
