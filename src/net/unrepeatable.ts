// What only this page holds and nobody can get back: a conversation, an answer that is being written, words as they are
// spoken. A new build that comes by itself waits for it. One that the user asks for doesn't.

const kinds: (() => boolean)[] = [];

export const keepFromRenewal = (isThere: () => boolean) => void kinds.push(isThere);

export const mayRenew = () => !kinds.some((isThere) => isThere());
