type Guess = (text: string) => string;

/** The language of a text, as the translation tells it; "" when it can't. */
export function languageOf(text: string): string {
  const { __kxLidDetect: detect, __kxLidFast: fromScript } = window as { __kxLidDetect?: Guess; __kxLidFast?: Guess };
  return text && (detect?.(text) || fromScript?.(text) || '');
}
