import { html, render } from 'lit-html';
import { $, icon, on } from '../core';
import { refresh } from './list-screen';
import './row-gestures.css';

// A swipe to the left uncovers a row's delete button; a pull at the top refreshes the list. All listeners are passive, so
// that scrolling never waits for them.

const OPEN_SHIFT = 136;
const OPEN_BEYOND = 60;
const PULL_READY = 30;
const MOST_PULL = 60;

let lastMove = -Infinity;

/** Covers the delete button of the open row. False if no row was open. */
export function closeRow(): boolean {
  // Found by its class, because a redraw may have covered the button already.
  const row = $('.kx-rl-row.open');
  row?.classList.remove('open');
  return row !== null;
}

/** Adds the delete button below a row's face at its first swipe, because most rows are never swiped. */
function putDeleteButton(row: HTMLElement): void {
  if (row.firstElementChild!.matches('.kx-rl-acts')) return;
  const under = document.createElement('div');
  under.className = 'kx-rl-acts';
  render(html`<button type="button" class="del" data-act="del">${icon('trash')}删除</button>`, under);
  row.prepend(under);
}

/**
 * Ignores clicks that aren't taps on a row: browsers may send one after a swipe or a scroll, and the first click beside an
 * uncovered button only covers that again.
 */
function keepFromRows(click: MouseEvent): void {
  const target = click.target as Element;
  if (!target.closest('.kx-rl-row')) return;
  const endsMove = click.timeStamp - lastMove < 400;
  if (endsMove || (!target.closest('[data-act], [data-note-act]') && closeRow())) click.stopPropagation();
}

/** The visible element under the finger, even while the list ignores taps for a moment. */
function seenUnder({ target, touches: [finger] }: TouchEvent): Element {
  const resting = ([...(target as Element).children] as HTMLElement[]).find(({ style }) => style.pointerEvents === 'none');
  if (!resting) return target as Element;
  resting.style.pointerEvents = '';
  const seen = document.elementFromPoint(finger!.clientX, finger!.clientY);
  resting.style.pointerEvents = 'none';
  return seen ?? resting;
}

export function followFingers(): void {
  const scroller = $('.phone-rec-list')!;
  const list = $('.kx-rl-ov', scroller)!;
  /** Ends the last gesture and restores the moved elements. */
  let endGesture = () => {};

  const indicator = document.createElement('div');
  indicator.className = 'kx-rl-ptr';
  indicator.ariaHidden = 'true';
  render(html`<span>${icon('retry')}</span>下拉刷新`, indicator);
  list.prepend(indicator);

  const showPull = (pull: number) => {
    list.classList.toggle('pulling', pull > 0);
    list.classList.toggle('pull-ready', pull >= PULL_READY);
    list.style.setProperty('--pull', `${pull}px`);
  };

  const start = (event: TouchEvent) => {
    endGesture();
    lastMove = -Infinity;
    const { clientX: startX, clientY: startY } = event.touches[0]!;
    const target = seenUnder(event);
    const button = target.closest<HTMLElement>('[data-act], [data-note-act]');
    const row = button ? null : target.closest<HTMLElement>('.kx-rl-row');
    const isUncovered = button !== null && button.matches('.kx-rl-row.open :enabled');
    const startShift = row?.matches('.open') ? -OPEN_SHIFT : 0;
    const isPullable = scroller.scrollTop <= 0 && !list.matches('.refreshing');
    let direction: 'across' | 'along' | undefined;
    let shift = 0;
    let pull = 0;

    const move = (event: TouchEvent) => {
      // Otherwise a swipe on a row or its buttons might switch to the next tab.
      if (row || button) event.stopPropagation();
      const { clientX, clientY } = event.touches[0]!;
      const dx = clientX - startX;
      const dy = clientY - startY;
      if (!direction && Math.max(Math.abs(dx), Math.abs(dy)) > 6) direction = Math.abs(dx) > Math.abs(dy) ? 'across' : 'along';
      if (direction === 'along') {
        if (Math.abs(dy) > 8) lastMove = event.timeStamp;
        if (!isPullable) return;
        pull = Math.round(Math.min(Math.max(0, dy / 2), MOST_PULL));
        showPull(pull);
      }
      if (direction === 'across' && row) {
        lastMove = event.timeStamp;
        putDeleteButton(row);
        shift = Math.max(-OPEN_SHIFT, Math.min(0, startShift + dx));
        row.classList.add('swiping');
        row.style.setProperty('--shift', `${shift}px`);
      }
    };

    const end = (event: TouchEvent) => {
      endGesture();
      if (isUncovered && !direction && event.cancelable) {
        // Shortly after a swipe, browsers treat a tap as the end of a scroll and send no click.
        event.preventDefault();
        button.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1, clientX: startX, clientY: startY }));
      }
      if (direction === 'across' && row) {
        lastMove = event.timeStamp;
        const isOpen = shift < -OPEN_BEYOND;
        if (isOpen) closeRow();
        row.classList.toggle('open', isOpen);
      }
      if (pull < PULL_READY) return;
      list.classList.add('refreshing');
      void refresh().finally(() => list.classList.remove('refreshing'));
    };

    // Touch events go to the touched element alone, even after that has been removed from the list.
    const touched = event.target as HTMLElement;
    const touch = new AbortController();
    const { signal } = touch;
    endGesture = () => {
      touch.abort();
      row?.classList.remove('swiping');
      showPull(0);
    };
    touched.addEventListener('touchmove', move, { passive: true, signal });
    touched.addEventListener('touchend', end, { signal });
    touched.addEventListener('touchcancel', endGesture, { signal });
  };

  on('view-entered', closeRow);
  list.addEventListener('click', keepFromRows, { capture: true });
  list.addEventListener('touchstart', start, { passive: true });
}
