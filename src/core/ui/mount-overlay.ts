declare global {
  interface Window {
    /** Shows an element of a script outside the bundle: whatever else stands on the body is hidden. */
    __kxMountOverlay: typeof mountOverlay;
  }
}

export function mountOverlay<Given>(element: Given, { parent = document.body }: { parent?: Element } = {}): Given {
  if (!(element instanceof HTMLElement)) return element;
  element.dataset.kxOverlay ??= '';
  parent.append(element);
  return element;
}
