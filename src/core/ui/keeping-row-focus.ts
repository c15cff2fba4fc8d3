/**
 * Draws a list. If the focused control is removed by that, its row gets the focus, or the row in its place. Never a control of
 * that row, which a second Enter would press.
 */
export function keepingRowFocus(view: HTMLElement, rows: string, draw: () => void): void {
  const focused = document.activeElement;
  const row = view.contains(focused) ? focused!.closest(rows) : null;
  const place = row ? [...view.querySelectorAll(rows)].indexOf(row) : 0;
  draw();
  if (!row || focused!.isConnected) return;
  const left = [...view.querySelectorAll<HTMLElement>(rows)];
  const next = row.isConnected ? (row as HTMLElement) : (left[place] ?? left.at(-1) ?? view.querySelector<HTMLElement>('h1, h2'));
  if (!next) return;
  next.tabIndex = -1;
  next.focus({ preventScroll: true });
}
