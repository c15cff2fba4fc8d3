/** A long list in blocks: a browser passes over a block that is off the screen, and a redraw over one that is unchanged. */
export const inBlocks = <Entry>(all: Entry[], size: number): Entry[][] =>
  Array.from({ length: Math.ceil(all.length / size) }, (_, index) => all.slice(index * size, (index + 1) * size));
