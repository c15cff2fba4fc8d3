import { html } from 'lit-html';
import { inBlocks } from '../core/lists/in-blocks';
import '../core/ui/desk.css';
import { inPieces } from '../core/lists/in-pieces';

const BLOCK_SIZE = 16;
/** More than a screenful. */
const FIRST_BLOCKS = 4;

/** A long list in blocks, each a list of its own: the browser skips blocks outside the screen. */
export function rowBlocks<Entry>(all: Entry[], rows: (block: Entry[]) => unknown) {
  const list = (block: Entry[]) => html`<ul class="row-block" style="--rows: ${block.length}">${rows(block)}</ul>`;
  return inPieces(inBlocks(all, BLOCK_SIZE).map(list), FIRST_BLOCKS);
}
