// The user's word on a draft, and what became of it. A draft without a word waits for them.

export interface Word {
  state: 'going' | 'unknown' | 'sent' | 'refused' | 'gone';
  approved: boolean;
  /** Another draft of the same recording that does the same is the same action. */
  deed: string;
  /** Given up for that other one: it is never offered again. */
  isCopy?: boolean;
  subject: string;
  /** The text that is on its way. Of a draft that has gone, perhaps without it, it is what the user has written. */
  body?: string;
  /** No answer has told of it, only the list of runs: on another device, the user may have said the opposite. */
  isGuess?: true;
  /** Why the draft has gone, in the service's words. */
  reason?: string;
  /** Carried out, it has written a document. */
  hasMade?: boolean;
  /** Names the request. */
  key: string;
  toldAt: number;
}

/** `no`: the service won't, and the draft waits as before. `over`: it has expired. `lost`: no answer, or a gateway's. */
export type Answer = 'yes' | 'no' | 'over' | 'lost';

/** What the list of runs says of a draft. `ended`: it has gone with its run, which was broken off, say, or deleted. */
export type Listed = 'waits' | 'decided' | 'ended';

/** The service may be at it for so long. */
const MOST_WORK_MS = 60_000;

export const isOpen = (word?: Word): boolean => word?.state === 'going' || word?.state === 'unknown';

const carriedOut = (word: Word): Word => ({ ...word, state: word.approved ? 'sent' : 'refused' });

/** `others`: the words on other drafts of the same action. One that may be going out can neither be refused nor sent again. */
export function mayTell(approved: boolean, word: Word | undefined, others: Word[]): boolean {
  if (word) return !approved && !word.approved && word.state === 'unknown';
  return !approved || !others.some((other) => other.approved && isOpen(other));
}

/** `now` is the word that stands there when the answer comes: another window may have learnt more, or told another one. */
export function afterAnswer(told: Word, answer: Answer, now: Word | undefined): Word | undefined {
  if (answer === 'yes') return { ...carriedOut(told), body: undefined };
  if (now?.key !== told.key || (answer === 'lost' && !isOpen(now))) return now;
  // Nobody is offered a copy again that the service doesn't drop: it is told once more.
  if (answer === 'lost' || told.isCopy) return { ...told, state: 'unknown' };
  return answer === 'over' ? { ...told, state: 'gone' } : undefined;
}

/** `readAt` is when the list was asked for. */
export function afterRead(word: Word | undefined, listed: Listed, readAt: number): Word | undefined {
  if (!word || !isOpen(word)) return word;
  const age = readAt - word.toldAt;
  const isOlder = age < 0 && age > -MOST_WORK_MS;
  if (isOlder) return word;
  if (listed === 'decided') return { ...carriedOut(word), isGuess: true };
  if (listed === 'ended') return { ...word, state: 'gone' };
  if (Math.abs(age) <= MOST_WORK_MS) return word;
  // A mail that didn't get there waits for its user once more; a refusal is told again.
  return word.approved ? undefined : { ...word, state: 'unknown' };
}
