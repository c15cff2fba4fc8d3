import { html, nothing, render, type TemplateResult } from 'lit-html';
import { classMap } from 'lit-html/directives/class-map.js';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { icon, isInOverlay, LAYER, openOverlay } from '../../core';
import { loadItem } from '../../net';
import { chineseName, languageOf } from '../languages';
import { talkConfig } from '../settings';
import type { Conversation } from './conversation';
import { holdTexts } from './hold-texts';
import type { Turn } from './turn';

const LONG_PRESS_MS = 550;

interface BubbleActions {
  replay(turn: Turn, control: HTMLElement): void;
  edit(turn: Turn): void;
}

/** One bubble for each turn: the user's on the left, the other person's on the right. */
export function bubbles({ turns, speaking }: Conversation, actions: BubbleActions): TemplateResult {
  const shown = turns.filter((turn) => !turn.isEmpty);
  const newest = shown.at(-1);
  // Only changed bubbles are drawn again.
  return html`${repeat(shown, (turn) => turn, (turn) => {
    const { complete, text: { src, dst } } = turn;
    return guard([src, dst, complete, turn === newest, turn === speaking], () => bubble(turn, turn === newest, turn === speaking, actions));
  })}`;
}

function bubble(turn: Turn, isNewest: boolean, isSpoken: boolean, { replay, edit }: BubbleActions): TemplateResult {
  const { dir, complete, languages, text: { src, dst } } = turn;
  const live = !complete;
  // A slow tap on a button isn't a long press of the bubble.
  const press = ({ target }: Event) => dst && !live && !(target as Element).closest('button') && flipSoon(dst, languages.to);
  return html`<article class="od-bub ${dir} ${live ? 'live' : ''}" aria-busy=${live}
    @pointerdown=${press} @pointerup=${dontFlip} @pointercancel=${dontFlip} @pointerleave=${dontFlip} @touchend=${keepFlipped}>
    <header><small class="who">${dir === 'me' ? '我' : '对方'} · ${live ? '正在说' : languageOf(languages.from).nm}</small>
      ${isNewest && !live && src
        ? html`<button type="button" class="icon-button" aria-label="编辑重译" @click=${() => edit(turn)}>${icon('edit')}</button>`
        : nothing}
      ${dst && !live
        ? html`<button type="button" class="icon-button" aria-label="给对方看"
              @click=${() => showFlipped(dst, languages.to)}>${icon('eye')}</button>
            <button type="button" class="icon-button rpl ${classMap({ playing: isSpoken })}" aria-label=${isSpoken ? '停止播报' : '重播译文'}
            @click=${({ currentTarget }: Event) => replay(turn, currentTarget as HTMLElement)}>${icon('speaker')}</button>`
        : nothing}</header>
    <p class="src" lang=${languages.from}>${src}${live ? html`<i class="od-cur"></i>` : nothing}</p>
    ${dst ? html`<p class="dst" lang=${languages.to}>${dst}</p>` : nothing}
  </article>`;
}

let flipTimer = 0;
const dontFlip = () => clearTimeout(flipTimer);

/** The finger leaves the bubble after a long press. Otherwise some browsers send a click, which would close the card at once. */
const keepFlipped = (event: TouchEvent) => isInOverlay() && event.preventDefault();

function flipSoon(text: string, language: string): void {
  dontFlip();
  flipTimer = window.setTimeout(() => showFlipped(text, language), LONG_PRESS_MS);
}

/** The translation in large letters, upside down, for the person across the table. */
function showFlipped(text: string, language: string): void {
  const { element, close } = openOverlay({ name: 'od-flipcard', layer: LAYER.page, label: '给对方看' });
  element.id = 'od-flipcard';
  const card = html`<button type="button" class="od-flip" @click=${close}>
    <b lang=${language}>${text}</b><small>给对方看 · 点击任意处返回</small>
  </button>`;
  render(card, element);
}

export const GUIDED = 'od_conv_guided';

/** Explains the keys in both languages, until the first turn has been sent. */
export function guide(): TemplateResult | typeof nothing {
  if (loadItem(GUIDED) === '1') return nothing;
  const { langMe, langThem } = talkConfig;
  const key = languageOf(langThem).nm;
  const theirs = langThem === 'zh' ? '' : holdTexts(langThem).guide.replace('{k}', key);
  return html`<div id="od-cv-guide" class="state">${icon('swap')}
    <strong>按住下方「${languageOf(langMe).nm}」键说话试试</strong>
    <span>对方讲${chineseName(langThem)}时，请对方按住「${key}」</span>
    ${theirs ? html`<span lang=${langThem}>${theirs}</span>` : nothing}
  </div>`;
}
