import { html, type TemplateResult } from 'lit-html';
import '../core/ui/desk.css';

const BLOCK_SIZE = 16;

/** A long list in blocks, each drawn as a list of its own: the browser passes over one that is off the screen. */
export function rowBlocks<Entry>(all: Entry[], rows: (block: Entry[]) => unknown): TemplateResult[] {
  const blocks = Array.from({ length: Math.ceil(all.length / BLOCK_SIZE) }, (_, index) => all.slice(index * BLOCK_SIZE, (index + 1) * BLOCK_SIZE));
  return blocks.map((block) => html`<ul class="row-block" style="--rows: ${block.length}">${rows(block)}</ul>`);
}
