// State that a reload would lose: a conversation, an answer being written, live captions, a change on its way. Automatic
// updates of the page wait for it; updates that the user asks for don't.

const kinds: (() => boolean)[] = [];

export const keepFromRenewal = (isThere: () => boolean) => void kinds.push(isThere);

export const mayRenew = () => !kinds.some((isThere) => isThere());

let underWay = 0;
keepFromRenewal(() => underWay > 0);

/** Marks a request whose result the user waits for. Call the returned function when it has ended. */
export function beginWork(): () => void {
  underWay++;
  return () => void underWay--;
}
