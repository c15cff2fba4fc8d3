import { html } from 'lit-html';
import { inBlocks } from '../core/lists/in-blocks';
import '../core/ui/desk.css';
import { inPieces } from '../core/lists/in-pieces';

const BLOCK_SIZE = 16;
/** More than a screenful. */
const FIRST_BLOCKS = 4;

/** A long list in blocks, each drawn as a list of its own: the browser passes over one that is off the screen. */
export function rowBlocks<Entry>(all: Entry[], rows: (block: Entry[]) => unknown) {
  return inPieces(inBlocks(all, BLOCK_SIZE).map((block) => html`<ul class="row-block" style="--rows: ${block.length}">${rows(block)}</ul>`), FIRST_BLOCKS);
}
