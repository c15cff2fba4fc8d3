import { html, render } from 'lit-html';
import { $, icon } from '../core';
import { refresh } from './list-screen';

// A swipe to the left uncovers a row's delete button; a pull at the top refreshes the list. The browser never waits for
// a listener here: it scrolls by itself, and rows let it scroll only upwards and downwards.

const OPEN_SHIFT = 136;
const OPEN_BEYOND = 60;
const PULL_MAX = 60;
const PULL_READY = 30;

interface Finger {
  x: number;
  y: number;
  /** The row under the finger, unless it rests on one of the row's buttons. */
  row: HTMLElement | null;
  /** The button that a swipe has uncovered, if the finger rests on it. */
  uncovered: HTMLElement | null;
  shift: number;
  direction?: 'across' | 'along';
  startedAtTop: boolean;
  pull: number;
}

let openRow: HTMLElement | null = null;
let lastMove = -Infinity;

/** Covers the open row's button again; tells whether there was one. */
export function closeRow(): boolean {
  const wasOpen = openRow?.isConnected ?? false;
  openRow?.classList.remove('open');
  openRow = null;
  return wasOpen;
}

/** What a swipe uncovers: it lies under the row's face. Most rows are never swiped, so a row gets it when it first is. */
function putDeleteButton(row: HTMLElement): void {
  if (row.firstElementChild!.matches('.kx-rl-acts')) return;
  const under = document.createElement('div');
  under.className = 'kx-rl-acts';
  render(html`<button type="button" class="del" data-act="del">${icon('trash')}删除</button>`, under);
  row.prepend(under);
}

/** Some clicks are no taps on a row: a browser may send one after a finger that has swiped or scrolled, and the first one beside an uncovered button only covers that again. */
function keepFromRows(click: MouseEvent): void {
  const target = click.target as Element;
  if (!target.closest('.kx-rl-row')) return;
  const endsMove = click.timeStamp - lastMove < 400;
  if (endsMove || (!target.closest('[data-act], [data-note-act]') && closeRow())) click.stopPropagation();
}

/** What is seen under a finger: a list that takes no taps for a moment is swiped all the same. */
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
  let finger: Finger | null = null;

  const drag = (row: HTMLElement, shift: number | null) => {
    row.classList.toggle('swiping', shift !== null);
    row.style.setProperty('--shift', shift === null ? null : `${shift}px`);
  };
  const showPull = (pull: number) => {
    list.classList.toggle('pulling', pull > 0);
    list.classList.toggle('pull-ready', pull >= PULL_READY);
    list.style.setProperty('--pull', pull ? `${pull}px` : null);
  };

  const start = (event: TouchEvent) => {
    lastMove = -Infinity;
    const { clientX: x, clientY: y } = event.touches[0]!;
    const target = seenUnder(event);
    const button = target.closest<HTMLElement>('[data-act]');
    const row = button ? null : target.closest<HTMLElement>('.kx-rl-row');
    finger = { x, y, row, uncovered: button && openRow?.contains(button) ? button : null, shift: 0, startedAtTop: scroller.scrollTop <= 0, pull: 0 };
  };

  const move = (event: TouchEvent) => {
    if (!finger) return;
    const { clientX, clientY } = event.touches[0]!;
    const dx = clientX - finger.x;
    const dy = clientY - finger.y;
    if (!finger.direction && Math.max(Math.abs(dx), Math.abs(dy)) > 6) finger.direction = Math.abs(dx) > Math.abs(dy) ? 'across' : 'along';
    if (finger.direction === 'along') {
      if (Math.abs(dy) > 8) lastMove = event.timeStamp;
      if (!finger.startedAtTop || scroller.scrollTop > 0) return;
      finger.pull = Math.max(0, Math.min(dy / 2, PULL_MAX));
      showPull(finger.pull);
    }
    if (finger.direction === 'across' && finger.row) {
      // The page would otherwise take it for a swipe to the next tab.
      event.stopPropagation();
      lastMove = event.timeStamp;
      putDeleteButton(finger.row);
      finger.shift = Math.max(-OPEN_SHIFT, Math.min(0, dx - (finger.row === openRow ? OPEN_SHIFT : 0)));
      drag(finger.row, finger.shift);
    }
  };

  const end = (event: TouchEvent) => {
    if (!finger) return;
    const { x, y, row, uncovered, direction, shift, pull } = finger;
    finger = null;
    if (uncovered && !direction && event.cancelable) {
      // For a moment after the swipe, a browser takes a tap for the stop of a scroll and sends no click.
      event.preventDefault();
      uncovered.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1, clientX: x, clientY: y }));
    }
    if (direction === 'across' && row) {
      event.stopPropagation();
      lastMove = event.timeStamp;
      drag(row, null);
      if (shift < -OPEN_BEYOND) {
        if (openRow !== row) closeRow();
        row.classList.add('open');
        openRow = row;
      } else if (row === openRow) closeRow();
    }
    if (pull < PULL_READY) return showPull(0);
    list.classList.replace('pulling', 'refreshing');
    void refresh().finally(() => {
      list.classList.remove('refreshing');
      showPull(0);
    });
  };

  const cancel = () => {
    if (finger?.row) drag(finger.row, null);
    finger = null;
    showPull(0);
  };

  list.addEventListener('click', keepFromRows, { capture: true });
  list.addEventListener('touchstart', start, { passive: true });
  list.addEventListener('touchmove', move, { passive: true });
  list.addEventListener('touchend', end);
  list.addEventListener('touchcancel', cancel, { passive: true });
}
