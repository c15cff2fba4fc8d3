import { dataOwner, loadJson, within } from '../../net';
import { holdLock, type Hold } from '../../net/lock';
import { saveWithCopy } from '../../net/own';
import type { SessionDraft } from './session';
import { dropUnheard } from './unheard-speech';

// A spoken translation exists only in the page until the service has saved it. Until then a copy is on the device, so that
// nothing is lost with a killed page or without a network.

const UNSAVED = 'od_talk_unsaved';

const LONGEST_END_MS = 10_000;

/** A talk and its owner: it is never saved for another account. */
export interface OwnTalk {
  /** Begins with the time at which the talk began. */
  id: string;
  owner?: string;
  /** For a talk that an earlier visit couldn't save. */
  endedAt?: string;
  /** It has been sent. Without an answer, the service may have it all the same. */
  sent?: boolean;
}

export interface KeptTalk extends OwnTalk {
  draft: SessionDraft;
  /** The id that the service gave it. It only has to be archived. */
  session?: string;
}

export const keptTalks = () => loadJson<KeptTalk[]>(UNSAVED) ?? [];

const othersThan = (id: string) => keptTalks().filter((talk) => talk.id !== id);

function storeAll(talks: KeptTalk[]): void {
  saveWithCopy(UNSAVED, talks.length > 0 ? JSON.stringify(talks) : null);
}

export const storeTalk = (talk: KeptTalk) => storeAll([...othersThan(talk.id), talk]);
const removeCopy = (id: string) => storeAll(othersThan(id));

/** Replaces the stored copy. A talk whose only turn was taken back has no copy. */
export function updateStoredTalk(talk: OwnTalk, draft: SessionDraft): void {
  if (draft.segments?.length) storeTalk({ ...talk, draft });
  else removeCopy(talk.id);
}

/** The talks that this page runs or saves. Each holds a lock, so that no other window saves it too. */
const held = new Map<string, Hold>();

export const isTalkHeld = (id: string): boolean => held.has(id);

/** Resolves once this page has released the talks that it holds now. False when there are none. */
export async function waitForOwnTalks(): Promise<boolean> {
  const own = [...held.values()];
  await Promise.all(own.map(({ released }) => released));
  return own.length > 0;
}

/** Takes the lock of a talk. With `ifFree`, false when another window has it; otherwise it waits for the lock. */
export async function holdTalk(id: string, ifFree = false): Promise<boolean> {
  const hold = holdLock(`od-talk-${id}`, ifFree);
  held.set(id, hold);
  const isOurs = await hold.acquired;
  if (!isOurs) held.delete(id);
  return isOurs;
}

/** The stored copy stays, and may be saved later or by another window. */
export function releaseTalk(id: string): void {
  held.get(id)?.release();
  held.delete(id);
}

/** The talk is saved, or has no text: removes everything that is stored of it. */
export function forgetTalk({ id }: OwnTalk): void {
  removeCopy(id);
  dropUnheard(id).catch(() => undefined);
  releaseTalk(id);
}

/** For a deleted account: removes the texts and the audio of its talks. */
export async function forgetTalksOf(user: string): Promise<void> {
  // A talk that this page still runs would be stored again.
  await within(LONGEST_END_MS, waitForOwnTalks()).catch(() => undefined);
  const talks = keptTalks().filter(({ owner }) => owner === user);
  await Promise.all(talks.map(({ id }) => dropUnheard(id)));
  talks.forEach(forgetTalk);
}

/** A new talk of the signed-in user. This page holds it until it is saved or forgotten. */
export function ownTalk(): OwnTalk {
  const id = `${Date.now()}-${Math.random()}`;
  void holdTalk(id);
  return { id, owner: dataOwner() };
}
