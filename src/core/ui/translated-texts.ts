/**
 * Lets texts change in a page that the browser has translated. The translator puts a `<font>` in the place of each text, and
 * lit-html sets the `data` of what stands there.
 */
export function installTranslatedTexts(): void {
  Object.defineProperty(HTMLFontElement.prototype, 'data', {
    set(this: HTMLFontElement, text: string) {
      this.replaceWith(text);
    },
  });
}
