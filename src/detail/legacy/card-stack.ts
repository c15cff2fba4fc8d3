/*
 * Shows recordings as a stack of cards that can be swiped, tapped or stepped through with a
 * button. The module keeps one position, `top`, which `cardStack` reads and its `next` advances
 * before calling the caller's redraw. A script can hand over an element with `mount` and data with
 * `setRecords`, in either order; other code can render `cardStack` itself and shares the same
 * position. During a swipe `drag` moves the elements directly, without rendering, and changes the
 * position only once the card has flown off.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { $$, App, type Recording } from '../../core';
import { wellFormed } from '../../core/records/well-formed';
import { cardOf, type Section } from './card-templates';
import './card-stack.css';

// A fan of three recordings as cards. The top card is flung aside for the next one, or tapped to open its recording.

const FAN = ['none', 'translate(8px, 10px) rotate(-2.2deg) scale(0.965)', 'translate(-6px, 18px) rotate(2.8deg) scale(0.93)'];
/**
 * A press that stays under this distance but lasts `TAP_MS` or longer does nothing.
 */
const TAP_PX = 8;
const TAP_MS = 350;
const FLING_PX = 60;
/** Pixels in a millisecond. */
const FLING_SPEED = 0.45 / 16;

/**
 * Index of the front card in the list given to `cardStack`.
 */
let top = 0;

/** Starts with the first card again. */
export function deal(): void {
  top = 0;
}

let host: HTMLElement | undefined;
let dealt: Recording[] = [];

/**
 * Does nothing until `mount` has set the host; the records in `dealt` wait for it. It hands itself
 * over as the callback, so that `next` redraws the same host.
 */
const paint = () => host && render(cardStack(dealt, paint), host);

/** Draws the cards into an element of a script outside the bundle. */
export function mount(element: HTMLElement): void {
  host = element;
  paint();
}

export function setRecords(records: Recording[]): void {
  dealt = records.map(wellFormed);
  deal();
  paint();
}

export function cardStack(records: Recording[], changed: () => void): TemplateResult {
  if (records.length === 0) return html`<p class="state kx7-stack-counter">还没有录音 · 回「录音」tab 录一段即可生成卡片</p>`;
  // The list may have become shorter since the last drawing: position 4 in a list of 3 becomes 1.
  // The empty list has to be handled before, as a remainder by 0 is NaN.
  top %= records.length;
  const next = () => {
    top = (top + 1) % records.length;
    changed();
  };
  // The slice doesn't wrap around: at position 4 of 5 only one card is shown, and the next step
  // returns to the first. Keying by id gives another recording a new element, so styles left
  // behind by a swipe don't carry over to it.
  return html`<div class="kx7-stack-host">
    ${records.slice(top, top + 3).map((record, place) => keyed(record.id, card(record, place, next)))}
  </div>
    <footer class="kx7-stack-foot">
      <button type="button" class="button kx7-stack-shuffle-btn" @click=${dealAgain}>抽卡即出</button>
      <button type="button" class="button quiet" @click=${next}>下一张</button>
      <span class="kx7-stack-counter">${top + 1} / ${records.length}</span>
    </footer>`;
}

function card(record: Recording, place: number, next: () => void): TemplateResult {
  const { label, title, about, facts, sections, action } = cardOf(record);
  const open = () => void App.setActive(record.id);
  // The front card gets z-index 3, those behind it 2 and 1. They are inert, so only the front one
  // can be dragged or opened.
  return html`<article
    class="kx7-card"
    data-rec-id=${record.id}
    data-type=${record.record_type || 'meeting'}
    style="z-index: ${3 - place}; transform: ${FAN[place]}"
    ?inert=${place > 0}
    @pointerdown=${(event: PointerEvent) => drag(event, open, next)}
  >
    <header><small>TEMPLATE · ${label}</small><h3>${title}</h3></header>
    <small>${about}</small>
    <p>${facts}</p>
    ${sections.map(section)}
    <button type="button" class="button primary kx7-card-cta" @click=${open}>${action}</button>
  </article>`;
}

function section({ title, lines, none, as }: Section): TemplateResult {
  const content = () => {
    if (as === 'chips') return lines.map((line) => html`<span class="chip">#${line}</span> `);
    if (as === 'quote') return html`<blockquote>“${lines[0]}”</blockquote>`;
    return html`<ul>${lines.map((line) => html`<li>${line}</li>`)}</ul>`;
  };
  return html`<h4>${title}</h4>${lines.length ? content() : none ? html`<p class="none">${none}</p>` : nothing}`;
}

function drag(event: PointerEvent, open: () => void, next: () => void): void {
  // Presses on the card's button are left to its own click handler.
  if ((event.target as Element).closest('button')) return;
  const element = event.currentTarget as HTMLElement;
  // One signal removes all three listeners when the gesture ends, so the next press starts without
  // leftovers.
  const scope = new AbortController();
  const { signal } = scope;
  const [startX, startY] = [event.clientX, event.clientY];
  let last = { x: 0, y: 0, at: event.timeStamp, speed: 0 };
  const second = element.nextElementSibling as HTMLElement | null;
  // With the pointer captured, moves and the release still reach the card after the finger has
  // left it.
  element.setPointerCapture(event.pointerId);
  element.addEventListener('pointermove', ({ clientX, clientY, timeStamp }) => {
    const x = clientX - startX;
    // The speed covers the latest move only: 12 px within 16 ms are 0.75 px per ms. `Math.max`
    // avoids a division by 0 for two events with the same time stamp.
    last = { x, y: clientY - startY, at: timeStamp, speed: (x - last.x) / Math.max(1, timeStamp - last.at) };
    element.style.transform = pose(last.x, last.y);
    if (second) second.style.transform = risen(last.x);
  }, { signal });
  const end = ({ type, timeStamp }: PointerEvent) => {
    scope.abort();
    const { x, y, speed } = last;
    // The resting pose is set at once, and the animations below cover it while they run. Without
    // it the card would jump back to the dragged pose after them.
    element.style.transform = FAN[0]!;
    // Distance or speed is enough, so a short quick swipe counts as well. A cancelled pointer
    // never flings.
    const isFlung = type === 'pointerup' && (Math.abs(x) > FLING_PX || Math.abs(speed) > FLING_SPEED);
    if (second && !isFlung) second.style.transform = FAN[1]!;
    // Checked before the fling: a finger that slips 5 px in 10 ms moves at 0.5 px per ms, which
    // exceeds `FLING_SPEED` although it is a tap.
    if (type === 'pointerup' && Math.max(Math.abs(x), Math.abs(y)) < TAP_PX) {
      if (timeStamp - event.timeStamp < TAP_MS) open();
    } else if (isFlung) {
      // The window's width plus 200 px takes the card out of sight on the side it was swiped to.
      const aside = pose(Math.sign(x) * (innerWidth + 200), y);
      // A second swipe during the animation would skip a card.
      element.style.pointerEvents = 'none';
      const flight = element.animate([{ transform: pose(x, y) }, { transform: aside, opacity: 0.6 }], {
        duration: 320,
        easing: 'ease-out',
        fill: 'forwards',
      });
      // The position advances only after the flight. Until then `fill: 'forwards'` keeps the card
      // away, so it doesn't flash back before the redraw.
      void flight.finished.then(() => {
        next();
        // With a single card, the same element is shown again.
        flight.cancel();
        element.style.pointerEvents = '';
      });
    } else {
      element.animate([{ transform: pose(x, y) }, { transform: FAN[0]! }], { duration: 320, easing: 'cubic-bezier(0.2, 1.2, 0.4, 1)' });
    }
  };
  element.addEventListener('pointerup', end, { signal });
  element.addEventListener('pointercancel', end, { signal });
}

const pose = (x: number, y: number) => `translate(${x}px, ${y}px) rotate(${x * 0.06}deg)`;

/** The second card's transform, which moves up as the first one leaves. */
function risen(x: number): string {
  // Falls from 1 at rest to 0 at 200 px. At 0 px the result equals `FAN[1]`; at 100 px it is
  // translate(4px, 5px), rotate(-1.1deg) and scale(0.9825); from 200 px on the card lies straight
  // at full size.
  const left = 1 - Math.min(1, Math.abs(x) / 200);
  return `translate(${8 * left}px, ${10 * left}px) rotate(${-2.2 * left}deg) scale(${1 - 0.035 * left})`;
}

function dealAgain(): void {
  // Only replays the entrance; `top` stays as it is. The cards start 0, 60 and 120 ms after the
  // click, and `fill: 'backwards'` keeps the later ones invisible until their turn.
  $$('.kx7-card').forEach((element, place) =>
    element.animate([{ transform: `translateY(${80 + 20 * place}px) scale(0.94)`, opacity: 0 }, { transform: FAN[place]! }], {
      duration: 480,
      delay: 60 * place,
      easing: 'cubic-bezier(0.2, 1.2, 0.4, 1)',
      fill: 'backwards',
    }),
  );
}
