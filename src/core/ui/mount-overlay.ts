declare global {
  interface Window {
    /** Shows an element of an outside script. Styles hide other children of the body. */
    __kxMountOverlay: typeof mountOverlay;
  }
}

export function mountOverlay<Given>(element: Given, { parent = document.body }: { parent?: Element } = {}): Given {
  if (!(element instanceof HTMLElement)) return element;
  element.dataset.kxOverlay ??= '';
  parent.append(element);
  return element;
}
