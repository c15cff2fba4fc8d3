import { contains } from '../text/marked-text';
import type { Recording } from './recording';

/** True if the loaded data of a recording contain the text: its title, summary, transcript, tags or people. */
export function matches({ title, transcript, summary, tags, people, metadata }: Recording, words: string): boolean {
  const places = [title, transcript, summary, tags?.join(' '), people?.join(' '), metadata?.people?.join(' ')];
  return places.some((place) => contains(place, words));
}
