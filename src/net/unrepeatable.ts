// What only this page holds and nobody can get back: a conversation, an answer that is being written, words as they are
// spoken, a change that is on its way. A new build that comes by itself waits for it. One that the user asks for doesn't.

const kinds: (() => boolean)[] = [];

export const keepFromRenewal = (isThere: () => boolean) => void kinds.push(isThere);

export const mayRenew = () => !kinds.some((isThere) => isThere());

let underWay = 0;
keepFromRenewal(() => underWay > 0);

/** Something is on its way to the service, and its user has yet to hear what became of it. Gives what ends that. */
export function beginWork(): () => void {
  underWay++;
  return () => void underWay--;
}
