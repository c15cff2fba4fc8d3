/** Removes items whose name has occurred before. */
export function eachOnce<Item>(items: Item[], nameOf: (item: Item) => string): Item[] {
  const names = new Set<string>();
  return items.filter((item) => !names.has(nameOf(item)) && names.add(nameOf(item)));
}
