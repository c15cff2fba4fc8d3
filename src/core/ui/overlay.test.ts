/*
 * Checks in a real browser how overlays, sheets, dialogs, toasts and the double-tap guard share
 * focus, taps and the back key. Tests open overlays through the real functions, act on them with
 * `userEvent` or with `tapAt`, and read the result from the focus, the DOM or an overlay's
 * `signal`. Real key presses go through `userEvent`, while `tapAt` makes pointer events with
 * chosen times, since the guard and the overlays judge taps by them. The open overlays live in
 * module state, so each test has to leave none behind.
 */
import { userEvent } from 'vitest/browser';
import { html, render } from 'lit-html';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import '../styles/index.css';
import { App } from '../app';
import { $, $$ } from '../dom';
import { emit } from '../events';
import { arriveAt } from '../places/place';
import { kxConfirmDialog, type ConfirmDialogOptions } from './confirm-dialog';
import { installDoubleTap, noteChange, noteUnasked } from './double-tap';
import { leaveAfter } from './leave-after';
import { LAYER, openOverlay } from './overlay';
import { installSheet, openSheet } from './sheet';
import { toast } from './toast';

// Called once and not in `beforeEach`; the tap tests below depend on it.
installDoubleTap();

/**
 * Looked up at each call, because every test gets a new button.
 */
const opener = () => $('#opener')!;

// `openOverlay` remembers the focused element as the one to return to, so the button must have the
// focus before a test opens anything.
beforeEach(() => {
  const page = document.createElement('main');
  render(html`<button id="opener">open</button>`, page);
  document.body.append(page);
  opener().focus();
});

// Emptying the body alone would leave closed tests' overlays in the stack of `overlay.ts`, so they
// are closed first. One that is already fading out still has the attribute but no `__kxClose`,
// hence the optional call.
afterEach(() => {
  vi.useRealTimers();
  for (const overlay of $$<HTMLElement & { __kxClose?: () => void }>('[data-kx-overlay]')) overlay.__kxClose?.();
  document.body.replaceChildren();
});

/**
 * The buttons are rendered after the overlay has taken the focus, so the focus is on the overlay
 * element, not on a button. Without labels it stays empty.
 */
function openWithButtons(layer: number, ...labels: string[]) {
  const overlay = openOverlay({ name: 'test', layer, label: 'test' });
  render(labels.map((label) => html`<button>${label}</button>`), overlay.element);
  return overlay;
}

/**
 * Identifies the focused element by its text. If the overlay element itself has the focus, this is
 * the text of all its content.
 */
const focused = () => document.activeElement?.textContent;

/** A tap at this time, so that a slow machine doesn't make a double tap of two separate ones, or the other way round. */
function tapAt(timeStamp: number, target: HTMLElement, clientX = 50, length = 0): void {
  // `detail: 1` marks a click made by a pointer. With 0, as from a key or `click()`, an overlay
  // would close without checking where the press began.
  const place = { bubbles: true, detail: 1, clientX, clientY: 50 };
  // The events go straight to the target, so neither `inert` nor anything lying above it stops
  // them; only listeners can. The press happens at `timeStamp`, the lift and the click `length`
  // later: a tap at 560 with length 80 goes down at 560 and lifts at 640. `timeStamp` is read-only
  // on events, so an own property has to hide it.
  const touch = [new PointerEvent('pointerdown', place), new PointerEvent('pointerup', place)];
  // Browsers send no clicks to disabled buttons.
  for (const [step, event] of (target.matches(':disabled') ? touch : [...touch, new MouseEvent('click', place)]).entries())
    target.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp + (step && length) }));
}

// From the overlay element itself, Shift+Tab goes to the last stop and Tab from there wraps to the
// first.
test('the focus stays inside the top overlay and goes back to where it was', async () => {
  openWithButtons(LAYER.sheet, 'first', 'last');
  await userEvent.tab({ shift: true });
  expect(focused()).toBe('last');
  await userEvent.tab();
  expect(focused()).toBe('first');

  // With a single button, first and last stop are the same, so the second Tab stays on it.
  openWithButtons(LAYER.confirm, 'above');
  await userEvent.tab();
  await userEvent.tab();
  expect(focused()).toBe('above');

  // Each Escape closes only the top overlay. The upper one was opened while "first" had the focus,
  // so that is where it returns.
  await userEvent.keyboard('{Escape}');
  expect(focused()).toBe('first');
  await userEvent.keyboard('{Escape}');
  expect(document.activeElement).toBe(opener());
});

test('the page can’t take the focus from an overlay', () => {
  const { element } = openWithButtons(LAYER.sheet, 'first', 'last');
  $$('button', element)[1]!.focus();
  // The overlay hears `focusin` on the page and finds "last" as the element that lost the focus.
  // It gives the focus back to that button, not to the overlay as a whole.
  opener().focus();
  expect(focused()).toBe('last');
});

test('when the opener of a closed overlay is gone, the focus moves to the heading', () => {
  const { close } = openWithButtons(LAYER.sheet, 'delete');
  // Takes the opener out of the page. With no other overlay beneath, closing has nothing left to
  // focus but a heading.
  render(html`<h1>待办</h1>`, $('main')!);
  close();
  expect(focused()).toBe('待办');
});

test('closing an overlay returns the cursor to its position in the text field', async () => {
  render(html`<textarea .value=${'今天开会'}></textarea>`, $('main')!);
  const field = $<HTMLTextAreaElement>('textarea')!;
  field.focus();
  // Puts the cursor between 今天 and 开会, where the typed "x" has to land.
  field.setSelectionRange(2, 2);
  openWithButtons(LAYER.sheet, 'a button').close();
  await userEvent.keyboard('x');
  expect(field.value).toBe('今天x开会');
});

test('a <details> element at the end of an overlay can be reached with the keyboard', async () => {
  const { element } = openOverlay({ name: 'test', layer: LAYER.sheet, label: 'test' });
  render(html`<button>first</button><details><summary>more</summary></details>`, element);
  // The first Tab goes to the button, the second is left to the browser. If `summary` didn't count
  // as a stop, the button would also be the last one and the second Tab would wrap back to it.
  await userEvent.tab();
  await userEvent.tab();
  expect(focused()).toBe('more');
});

test("the browser's back key closes the top overlay", () => {
  const watchers: { onclose: (() => void) | null; signal: AbortSignal }[] = [];
  // Must be in place before the overlays open, because `closesOnBack` looks for `CloseWatcher` at
  // each opening.
  vi.stubGlobal(
    'CloseWatcher',
    class {
      onclose = null;
      signal;
      constructor({ signal }: { signal: AbortSignal }) {
        this.signal = signal;
        watchers.push(this);
      }
    },
  );
  // Like the browser, it calls the newest watcher still active. Closing an overlay aborts its
  // signal, so the next press reaches the one below.
  const pressBack = () => watchers.filter(({ signal }) => !signal.aborted).at(-1)!.onclose!();
  const [below, above] = [openWithButtons(LAYER.sheet, 'below'), openWithButtons(LAYER.sheet, 'above')];
  pressBack();
  expect([below, above].map(({ signal }) => signal.aborted)).toEqual([false, true]);
  pressBack();
  expect(below.signal.aborted).toBe(true);
  vi.unstubAllGlobals();
});

test('Escape closes an overlay whose focused control is gone, but not while an input method composes a word', async () => {
  const overlay = openWithButtons(LAYER.sheet, 'gone');
  await userEvent.tab();
  // The focused button disappears and the focus falls to the body. Escape still works because the
  // overlay listens on the document.
  render(html`<p>other content</p>`, overlay.element);
  // Two signs that a key belongs to the input method: the composing flag, and key code 229.
  for (const composing of [{ isComposing: true }, { keyCode: 229 }])
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', ...composing }));
  expect(overlay.signal.aborted).toBe(false);
  await userEvent.keyboard('{Escape}');
  expect(overlay.signal.aborted).toBe(true);
});

test('a dialog opened from a sheet outlives it and gives the focus back to the page', () => {
  const sheet = openWithButtons(LAYER.sheet, 'ask');
  $('button', sheet.element)!.focus();
  const dialog = openWithButtons(LAYER.confirm, 'yes');
  // The sheet isn't on top, so closing it leaves the focus alone. The dialog would have returned
  // to "ask" inside the sheet; it now inherits the sheet's own way back, the opener.
  sheet.close();
  expect(dialog.element.contains(document.activeElement)).toBe(true);
  dialog.close();
  expect(document.activeElement).toBe(opener());
});

test('a dialog ignores a slow second tap of the finger that has opened it, but not for long', () => {
  const now = performance.now();
  const answers: string[] = [];
  const other = document.body.appendChild(document.createElement('button'));
  other.addEventListener('click', () => kxConfirmDialog({ onOk: () => answers.push('ok') }));
  // One control may press another.
  opener().addEventListener('click', () => other.click());
  // The dialog exists only after the tap, so the button is looked up late.
  const ok = () => $('[data-kx-overlay="confirm"] .kx-cfm-ok')!;
  tapAt(now, opener());
  // Shows that an ignored tap doesn't even deliver its press.
  ok().addEventListener('pointerdown', () => answers.push('pressed'));
  for (const ms of [250, 550]) tapAt(now + ms, ok());
  expect(answers).toEqual([]);
  // Reads the clock again, so this tap comes at least 900 ms after the opening one and 350 ms
  // after the last ignored one.
  tapAt(performance.now() + 900, ok());
  expect(answers).toEqual(['pressed', 'ok']);
});

test('what was tapped twice to open it can be opened again as soon as it is closed', () => {
  const { element } = openWithButtons(LAYER.page, 'open');
  const open = $('button', element)!;
  const opened: ReturnType<typeof openOverlay>[] = [];
  open.addEventListener('click', () => opened.push(openWithButtons(LAYER.sheet, 'first')));
  const now = performance.now();
  tapAt(now, open, 250);
  // The second tap of the same finger, at the same place, now meets the sheet. Events are
  // dispatched synchronously, so `opened[0]` already exists.
  tapAt(now + 500, $('button', opened[0]!.element)!, 250);
  opened[0]!.close();
  tapAt(performance.now() + 1000, open, 250);
  expect(opened).toHaveLength(2);
});

test('who taps a back button a little too quickly can go on at the next tap', () => {
  const pages = ['first', 'second', 'third'].map((name) => {
    const page = openWithButtons(LAYER.page, name);
    $('button', page.element)!.addEventListener('click', page.close);
    return page;
  });
  const start = performance.now() + 700;
  // Pairs of time and page index: the tap at 0 ms hits "third", which is on top, those at 340 and
  // 800 ms both hit "second". After them "second" must be closed, and "first" still open.
  for (const [ms, page] of [[0, 2], [340, 1], [800, 1]] as const) tapAt(start + ms, $('button', pages[page]!.element)!, 350, 60);
  expect(pages.map(({ signal }) => signal.aborted)).toEqual([false, true, true]);
});

test('who steps back three times a second goes a step at each tap, and one step at a double tap; other buttons stay guarded', () => {
  let start = performance.now() + 700;
  // Counts how many of `taps` get through, `pace` ms apart and held for `length` ms. Starting 5 s
  // later each time keeps the runs apart.
  const counted = (name: string, taps: number, pace: number, length: number) => {
    let count = 0;
    start += 5000;
    for (let tap = 0; tap < taps; tap++) {
      // Each counted tap brings another button to this place.
      const place = document.body.appendChild(document.createElement('div'));
      // `noteChange` is what a closing overlay calls too, so a counted tap looks like a step to
      // another screen.
      render(html`<button aria-label=${name} @click=${() => (count++, noteChange())}></button>`, place);
      tapAt(start + tap * pace, $('button', place)!, 450, length);
    }
    return count;
  };
  // The label decides: with 返回 all five taps count, with another label only the first. Between a
  // lift and the next press lie 180 ms here, 313 in the second run and 120 in the double tap.
  expect(counted('返回', 5, 300, 120)).toBe(5);
  expect(counted('返回', 5, 333, 20)).toBe(5);
  expect(counted('返回', 2, 180, 60)).toBe(1);
  expect(counted('移除此文件', 5, 300, 120)).toBe(1);
});

test('what appears by itself ignores taps anywhere on it until it can have been seen, but not the next one, nor keys', () => {
  const hits: string[] = [];
  const { element } = openWithButtons(LAYER.notice, 'update');
  noteUnasked(element);
  const appeared = performance.now();
  const button = $('button', element)!;
  for (const type of ['pointerdown', 'click']) button.addEventListener(type, () => hits.push(type));
  // A click without pointer events, as a key makes it, counts at once.
  button.click();
  expect(hits).toEqual(['click']);
  // The second one is lifted when the dialog has been seen.
  for (const [ms, x] of [[100, 500], [560, 600]] as const) tapAt(appeared + ms, button, x, 80);
  // Neither tap left a press or a click, though they were 100 px apart: the first lasted from 100
  // to 180 ms, the second from 560 to 640.
  expect(hits).toEqual(['click']);
  tapAt(appeared + 800, button, 600, 80);
  expect(hits).toEqual(['click', 'pointerdown', 'click']);
});

test('a finger that goes on tapping after an overlay has closed hits new messages, but nothing beneath until it pauses', () => {
  const hits: string[] = [];
  const add = (name: string, place: HTMLElement) => {
    const button = place.appendChild(document.createElement('button'));
    button.addEventListener('click', () => hits.push(name));
    return button;
  };
  const beneath = add('beneath', openWithButtons(LAYER.page).element);
  const now = performance.now();
  const tap = (ms: number, target: HTMLElement) => tapAt(now + ms, target, 150);

  const slow = openWithButtons(LAYER.page, 'send');
  const send = $<HTMLButtonElement>('button', slow.element)!;
  tap(-400, send);
  // From here on, taps on it give a press and a lift but no click, as in a browser.
  send.disabled = true;
  tap(0, send);
  slow.close();
  // The taps go on every 500 ms, so both are swallowed, while the message at 1500 ms is hit.
  tap(500, beneath);
  tap(1000, beneath);
  expect(hits).toEqual([]);
  tap(1500, add('message', document.body));
  expect(hits).toEqual(['message']);

  const quick = openWithButtons(LAYER.page, 'save');
  tap(3000, $('button', quick.element)!);
  quick.close();
  // Here a single tap came before, and 600 ms later the button beneath counts.
  tap(3600, beneath);
  expect(hits).toEqual(['message', 'beneath']);
});

test('after a tap on a button of a message, the second one hits nothing beneath; without one, it counts there', () => {
  const now = performance.now();
  for (const [place, first] of ['undo', 'save', 'beneath'].entries()) {
    const hits: string[] = [];
    const message = document.createElement('div');
    // The buttons "undo" and "beneath" call `remove` themselves and the loop calls it again, so it
    // has to bear repeated calls.
    const remove = leaveAfter(10_000, message);
    const add = (name: string, parent: HTMLElement, act?: () => void) => {
      const button = parent.appendChild(document.createElement('button'));
      button.addEventListener('click', () => (hits.push(name), act?.()));
      return button;
    };
    document.body.append(message);
    const buttons: { [name: string]: HTMLElement } = {
      undo: add('undo', message, remove), save: add('save', message), beneath: add('beneath', document.body, remove),
    };
    // Rounds are 2 s apart, so that one doesn't affect the next; within a round the second tap
    // follows after 250 ms.
    tapAt(now + place * 2000, buttons[first]!, 200);
    // The reply to "save" removes it.
    remove();
    tapAt(now + place * 2000 + 250, buttons['beneath']!, 200);
    expect(hits).toEqual(first === 'beneath' ? ['beneath', 'beneath'] : [first]);
  }
});

test('a tap right after an overlay has opened by itself doesn’t close it', () => {
  // Read before the opening, so the first tap comes at most 250 ms after it, within the 300 ms in
  // which a press isn't accepted. The second comes at least 350 ms after it.
  const before = performance.now();
  const { element, signal } = openWithButtons(LAYER.notice, 'news');
  tapAt(before + 250, element, 300);
  expect(signal.aborted).toBe(false);
  tapAt(performance.now() + 350, element, 300);
  expect(signal.aborted).toBe(true);
});

test('a tap beside the content closes a sheet, but no full-screen page, whose fields may contain text', () => {
  const layers = [LAYER.sheet, LAYER.page, LAYER.account] as const;
  expect(layers.map((layer, place) => {
    const { element, signal } = openWithButtons(layer, 'save');
    // 700 ms is well past the time in which presses are ignored, so only the layer decides. Each
    // tap is 100 px from the last.
    tapAt(performance.now() + 700, element, 400 + place * 100);
    return signal.aborted;
  })).toEqual([true, false, false]);
});

test('sheets and dialogs close when another screen is shown; messages of the app stay', () => {
  // Each one opens while the previous has the focus, so the notice is lifted to the dialog's
  // layer. It still counts as a notice, because that is judged by the layer asked for.
  const [sheet, dialog, news] = [LAYER.sheet, LAYER.confirm, LAYER.notice].map((layer) => openWithButtons(layer, 'delete'));
  // Comes before the event, because the overlays compare the current place with the one they
  // opened on when they hear it.
  arriveAt({ view: 'agent' });
  emit('view-entered', { view: 'agent', previous: 'rec', returning: false, isOther: true });
  expect([sheet, dialog, news].map((overlay) => overlay!.signal.aborted)).toEqual([true, true, false]);
  expect(focused()).toBe('delete');
});

describe('confirm dialog', () => {
  // `click()` makes no pointer events, so no tap times are needed here.
  const ok = (dialog: HTMLElement) => $('.kx-cfm-ok', dialog)!.click();
  const pick = (index: number) => (dialog: HTMLElement) => $$('input', dialog)[index]!.click();
  // Columns: name, options, steps on the dialog, and the expected answers.
  test.each<[string, ConfirmDialogOptions, ((dialog: HTMLElement) => void)[], string]>([
    ['no choices', {}, [ok], 'ok undefined'],
    ['the first choice is the default', { choices: ['a', 'b'] }, [ok], 'ok 0'],
    ['another choice', { choices: ['a', 'b'] }, [pick(1), ok], 'ok 1'],
    ['a default outside the list', { choices: ['a', 'b'], selectedIndex: 5 }, [ok], 'ok undefined'],
    ['cancel', { choices: ['a'] }, [(dialog) => $('.kx-cfm-cancel', dialog)!.click()], 'cancel'],
    ['two quick taps answer once', {}, [ok, ok], 'ok undefined'],
    ['a tap on the text answers nothing', { body: 'text' }, [(dialog) => $('.kx-cfm-b', dialog)!.click()], ''],
  ])('%s', (_, options, taps, expected) => {
    const answers: string[] = [];
    kxConfirmDialog({ ...options, onOk: (choice) => answers.push(`ok ${choice}`), onCancel: () => answers.push('cancel') });
    // Kept for all steps: once closed, the dialog's attribute changes to "closing" and a second
    // lookup would miss it.
    const dialog = $('[data-kx-overlay="confirm"]')!;
    for (const tap of taps) tap(dialog);
    // Two answers would be joined by a comma and fail the comparison.
    expect(answers.join()).toBe(expected);
  });
});

test('the shared sheet shows one content at a time, and doesn’t read texts as HTML', () => {
  installSheet();
  // Closing with no sheet open must do nothing.
  App._closeSheet();
  App._showSheet('<b>one</b>', 'first');
  App._showSheet(html`<i>two</i>`, 'second');
  expect($$('.sheet')).toHaveLength(1);
  expect($('.sheet-body')!.textContent).toBe('two');
  App._showSheet('<b>three</b>');
  expect($('.sheet-body')!.textContent).toBe('<b>three</b>');
  App._closeSheet();
  App._showSheet('four');
  // The closed sheet stays in the page for 180 ms while it fades, inert and with the same id, so
  // the selector has to skip it.
  expect($('#kx-sheet-host:not([inert]) .sheet-body')!.textContent).toBe('four');
});

test('a sheet taller than the screen scrolls inside', () => {
  // Long title and 90 lines, so that header and content both press for height.
  const { element } = openSheet({ title: '很长的标题'.repeat(20) }, html`${Array.from({ length: 90 }, (_, line) => html`<p>${line}</p>`)}`);
  // In a window 800 px high, the sheet may take 688 px. Content taller than the whole sheet proves
  // that the body scrolls.
  const { height } = $('.sheet', element)!.getBoundingClientRect();
  expect(height).toBeLessThanOrEqual(innerHeight * 0.86);
  expect($('.sheet-body', element)!.scrollHeight).toBeGreaterThan(height);
});

test('when a sheet’s content takes the pressed button away, the focus stays in the sheet', () => {
  const { element, update } = openSheet({ title: '删除' }, html`<button class="go">go</button>`);
  $('.go', element)!.focus();
  // Removing the focused button drops the focus to the body; `update` notices this after drawing
  // and focuses the overlay.
  update(html`<p>done</p>`);
  expect(document.activeElement).toBe(element);
});

test('a new toast replaces the one on screen and has its full time', () => {
  // Before the first toast, so that its timer is a fake one too.
  vi.useFakeTimers();
  const shown = () => $('#kx-toast.show')?.textContent;
  toast('one');
  vi.advanceTimersByTime(1000);
  toast('two');
  // "two" is now 2399 ms old, but 3399 ms have passed since "one": a timer left over from "one"
  // would have hidden it.
  vi.advanceTimersByTime(2399);
  expect(shown()).toBe('two');
  vi.advanceTimersByTime(1);
  expect(shown()).toBeUndefined();
});
