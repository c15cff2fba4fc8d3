import { changeSubject } from './place';
import type { Visit } from './views';

/**
 * What the link to a screen wants it to show, such as a filter. It is removed from the place, so that the user's later choice stays
 * when the screen is entered again, and one step back leaves it.
 */
export function takeWish({ of }: Visit): string | undefined {
  if (of) changeSubject(undefined);
  return of;
}
