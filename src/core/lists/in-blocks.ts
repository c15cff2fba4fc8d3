/** Splits a long list into blocks. Browsers skip the layout of blocks off the screen, and redraws skip unchanged ones. */
export const inBlocks = <Entry>(all: Entry[], size: number): Entry[][] =>
  Array.from({ length: Math.ceil(all.length / size) }, (_, index) => all.slice(index * size, (index + 1) * size));
