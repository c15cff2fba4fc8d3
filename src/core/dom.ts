export function $<Found extends HTMLElement = HTMLElement>(selector: string, root: ParentNode = document): Found | null {
  return root.querySelector<Found>(selector);
}

export function $$<Found extends HTMLElement = HTMLElement>(selector: string, root: ParentNode = document): Found[] {
  return [...root.querySelectorAll<Found>(selector)];
}

/** The element of a view; throws if no such view is defined. */
export function viewElement(view: string): HTMLElement {
  const found = $(`.phone-view[data-proto-state="${CSS.escape(view)}"]`);
  if (!found) throw new Error(`no view ${view}`);
  return found;
}
