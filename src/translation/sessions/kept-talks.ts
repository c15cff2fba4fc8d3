import { dataOwner, loadJson, within } from '../../net';
import { withLock } from '../../net/lock';
import { saveWithCopy } from '../../net/own';
import type { SessionDraft } from './session';
import { dropUnheard } from './unheard-speech';

// A spoken translation exists only in the page until it is saved. A copy is kept on the device until then, so that a killed
// page or a lost network costs nothing that was said. Without a network there may be several.

const UNSAVED = 'od_talk_unsaved';

const LONGEST_END_MS = 10_000;

/** Which talk it is, and whose: it never goes to another account. */
export interface OwnTalk {
  /** Begins with the time at which the talk began. */
  id: string;
  owner?: string;
  /** It was sent once, and the service may have it although no answer came. */
  sent?: boolean;
}

export interface KeptTalk extends OwnTalk {
  draft: SessionDraft;
  /** The id that the service gave it; it only has to be archived. */
  session?: string;
  /** Since when the service answers, but can't hear the rest of it. */
  deafSince?: number;
}

export function keptTalks(): KeptTalk[] {
  const kept = loadJson<unknown>(UNSAVED);
  return Array.isArray(kept) ? kept : [];
}

const othersThan = (id: string) => keptTalks().filter((talk) => talk.id !== id);

function store(talks: KeptTalk[]): void {
  saveWithCopy(UNSAVED, talks.length > 0 ? JSON.stringify(talks) : null);
}

export const keep = (talk: KeptTalk) => store([...othersThan(talk.id), talk]);
const removeCopy = (id: string) => store(othersThan(id));

/** Call it as the talk changes; a newer state takes the place of the older one. What was taken back is gone from it. */
export function keepTalk(talk: OwnTalk, draft: SessionDraft): void {
  if (draft.segments?.length) keep({ ...talk, draft });
  else removeCopy(talk.id);
}

/** The talks that this page runs or saves, and how it lets go of them. */
const held = new Map<string, { over: Promise<void>; letGo(): void }>();

export const isHeld = (id: string): boolean => held.has(id);

/** Resolves once this page has let go of those that it has now. False when there are none. */
export async function ownTalksAreOver(): Promise<boolean> {
  const own = [...held.values()];
  await Promise.all(own.map(({ over }) => over));
  return own.length > 0;
}

/** Makes a talk this page's own: no window takes it for a lost one, or saves it a second time. False when another one has it. */
export function hold(id: string, ifFree = false): Promise<boolean> {
  let letGo = () => {};
  const over = new Promise<void>((resolve) => (letGo = resolve));
  held.set(id, { over, letGo });
  return new Promise((resolve) => {
    void withLock(`od-talk-${id}`, (isOurs) => {
      if (!isOurs) held.delete(id);
      resolve(isOurs);
      return isOurs ? over : undefined;
    }, ifFree);
  });
}

/** It stays on the device, for whoever saves it later. */
export function letGo(id: string): void {
  held.get(id)?.letGo();
  held.delete(id);
}

/** Nothing of it is left to be saved. */
export function forgetTalk({ id }: OwnTalk): void {
  removeCopy(id);
  dropUnheard(id).catch(() => undefined);
  letGo(id);
}

/** They have deleted their account: what was said goes too, and its sound. */
export async function forgetTalksOf(user: string): Promise<void> {
  // What this page still has of them would be kept again.
  await within(LONGEST_END_MS, ownTalksAreOver()).catch(() => undefined);
  const talks = keptTalks().filter(({ owner }) => owner === user);
  await Promise.all(talks.map(({ id }) => dropUnheard(id)));
  talks.forEach(forgetTalk);
}

/** A new talk of the signed-in user. This page holds it until it is saved or forgotten. */
export function ownTalk(): OwnTalk {
  const id = `${Date.now()}-${Math.random()}`;
  void hold(id);
  return { id, owner: dataOwner() };
}
