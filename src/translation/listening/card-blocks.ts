import { html, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { inBlocks } from '../../core/lists/in-blocks';
import { joined } from '../speech/subtitles';
import type { Card } from './cards';
import type { Lecture } from './lecture';

const BLOCK_SIZE = 32;

/** Groups the cards into blocks: the layout at each new word then costs some dozens of elements, not thousands. */
export function cardBlocks({ cards, languages }: Pick<Lecture, 'cards' | 'languages'>): TemplateResult[] {
  const view = (card: Card) => cardView(card, languages);
  return inBlocks(cards, BLOCK_SIZE).map((block) => html`<div class="od-ltsegs">${repeat(block, (card) => card, view)}</div>`);
}

/** Only changed cards are drawn again. The others keep their languages after a change of languages. */
function cardView({ pairs }: Card, { from, to }: Lecture['languages']) {
  const letters = pairs.reduce((sum, { src, dst }) => sum + src.length + dst.length, 0);
  return guard([letters, pairs.at(-1)?.src, pairs.at(-1)?.dst], () => {
    const { src, dst } = joined(pairs);
    return html`<article class="od-ltseg">
      <p class="src" lang=${from}>${src}</p><p class="dst" lang=${to}>${dst}</p>
    </article>`;
  });
}
