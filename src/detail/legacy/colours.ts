const PALETTE = ['#1677FF', '#e0392b', '#722ED1', '#fa8c16', '#eb2f96', '#fa541c', '#52c41a', '#a0d911', '#2f54eb', '#f5222d'];

/** A colour derived from the name, so that it is the same everywhere. */
export function colourOf(name: string): string {
  let hash = 0;
  for (const character of name) hash = (hash * 31 + character.charCodeAt(0)) & 0xffff;
  return PALETTE[hash % PALETTE.length]!;
}
