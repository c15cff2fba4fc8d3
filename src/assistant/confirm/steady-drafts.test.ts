/*
 * Taps one fixed point of a rendered list under a fake clock and checks which drafts get sent as
 * they move up beneath it. A tap that gets through reaches `send`, whose delayed repaint drops
 * that draft; `paint` then tells `steadyDrafts` that the list has changed.
 */
import { html, render } from 'lit-html';
import { beforeEach, expect, test, vi } from 'vitest';
import { steadyDrafts } from './steady-drafts';

const SLOW_MS = 700;

let sent: string[];
let tap: (x?: number) => void;

/** Three drafts, each of which leaves some time after its "send" was tapped. The next one takes its place. */
beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  let drafts = ['报价', '合同', '样品'];
  const scope = new AbortController();
  const screen = document.createElement('div');
  document.body.replaceChildren(screen);
  const keepSteady = steadyDrafts(screen, scope.signal);
  const send = (draft: string) => {
    if (sent.includes(draft)) return;
    sent.push(draft);
    setTimeout(() => {
      drafts = drafts.filter((other) => other !== draft);
      paint();
    }, SLOW_MS);
  };
  const paint = () => {
    render(html`<div>${drafts.map((draft) => html`<article><textarea></textarea><button style="width: 300px; height: 60px"
      @click=${() => send(draft)}>${draft}</button></article>`)}</div>`, screen);
    keepSteady(screen.querySelector('div')!, drafts.join());
  };
  paint();
  const { x: left, y } = screen.querySelector('button')!.getBoundingClientRect();
  tap = (x = 20) => {
    const at = { clientX: left + x, clientY: y + 20 };
    // Hits whatever lies at the point now: after a repaint, the next draft's button. `detail` must
    // not be 0, as such clicks pass unchecked.
    document.elementFromPoint(at.clientX, at.clientY)!.dispatchEvent(new MouseEvent('click', { ...at, detail: 1, bubbles: true }));
  };
  vi.advanceTimersByTime(5000);
  return () => {
    scope.abort();
    vi.useRealTimers();
  };
});

// Even 1200 ms is shorter than the 1500 ms of reading, so each tap on the second draft renews the
// wait. The last pause plus 1500 ms ends it.
test.each([150, 300, 500, 900, 1200])('who goes on tapping "send" sends one draft, and the next one after having read it: every %i ms', (pause) => {
  for (let time = 0; time < 20_000; time += pause) {
    tap();
    vi.advanceTimersByTime(pause);
  }
  expect(sent).toEqual(['报价']);
  vi.advanceTimersByTime(1500);
  tap();
  expect(sent).toEqual(['报价', '合同']);
});

// At 450 ms after the swap, a tap on the same spot would be held back. `tap(200)` lands 180 px
// away, beyond the 24 that count as near.
test.each([
  ['elsewhere', 450, () => tap(200)],
  ['after typing', 450, () => {
    document.querySelector('textarea')!.dispatchEvent(new Event('input', { bubbles: true }));
    tap();
  }],
  ['of a user who has read the next draft', 1550, () => tap()],
])('a tap %s counts', (_, pause, tapAgain) => {
  tap();
  vi.advanceTimersByTime(SLOW_MS + pause);
  tapAgain();
  expect(sent).toEqual(['报价', '合同']);
});
