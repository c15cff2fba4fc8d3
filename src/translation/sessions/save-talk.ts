import { API, dataOwner, listOf, loadJson, read, saveItem } from '../../net';
import { create } from '../../net/create';
import { copyWordsSoon, wordsAreBack } from '../../net/kept-words';
import { withLock } from '../../net/lock';
import { archiveSession, isNewlySaved } from './archive';
import { sessionsOf, withoutGaps, type SessionDraft, type TranslateSession } from './session';
import { dropUnheard, hearRest } from './unheard-speech';

// A spoken translation exists only in the page until it is saved, and what isn't archived the service throws away after
// a week. A copy is kept on the device until then, so that a killed page or a lost network costs nothing that was said.
// Without a network there may be several.

const UNSAVED = 'od_talk_unsaved';
/** So long the service keeps what isn't archived. */
const SERVICE_KEEPS_MS = 7 * 86_400_000;
const MOST_LISTED = 50;
/** So long a talk waits for a service that answers, but can't hear the rest of it. */
const REST_WAITS_MS = 3_600_000;

/** Which talk it is, and whose: it never goes to another account. */
export interface OwnTalk {
  /** Begins with the time at which the talk began. */
  id: string;
  owner?: string;
  /** It was sent once, and the service may have it although no answer came. */
  sent?: boolean;
}

interface KeptTalk extends OwnTalk {
  draft: SessionDraft;
  /** The id that the service gave it; it only has to be archived. */
  session?: string;
  /** Since when the service answers, but can't hear the rest of it. */
  deafSince?: number;
}

/** The talks that this page runs or saves, and how it lets go of them. */
const held = new Map<string, { over: Promise<void>; letGo(): void }>();

/** Makes a talk this page's own: no window takes it for a lost one, or saves it a second time. False when another one has it. */
function hold(id: string, ifFree = false): Promise<boolean> {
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

function keptTalks(): KeptTalk[] {
  const kept = loadJson<unknown>(UNSAVED);
  return Array.isArray(kept) ? kept : [];
}

const othersThan = (id: string) => keptTalks().filter((talk) => talk.id !== id);

function store(talks: KeptTalk[]): void {
  saveItem(UNSAVED, talks.length > 0 ? JSON.stringify(talks) : null);
  copyWordsSoon();
}

const keep = (talk: KeptTalk) => store([...othersThan(talk.id), talk]);
const removeCopy = (id: string) => store(othersThan(id));

/** Call it as the talk changes; a newer state takes the place of the older one. What was taken back is gone from it. */
export function keepTalk(talk: OwnTalk, draft: SessionDraft): void {
  if (draft.segments?.length) keep({ ...talk, draft });
  else removeCopy(talk.id);
}

/** Nothing of it is left to be saved. */
export function forgetTalk({ id }: OwnTalk): void {
  removeCopy(id);
  dropUnheard(id).catch(() => undefined);
  letGo(id);
}

/** A new talk of the signed-in user. This page holds it until it is saved or forgotten. */
export function ownTalk(): OwnTalk {
  const id = `${Date.now()}-${Math.random()}`;
  void hold(id);
  return { id, owner: dataOwner() };
}

/**
 * Saves a talk and makes a recording of it. Gives the recording's id, nothing when only that has failed. What isn't done
 * yet stays on the device, and may be asked for again from any window.
 */
export async function saveTalk(talk: OwnTalk, draft: SessionDraft, say?: (message: string) => void): Promise<string | undefined> {
  // Another window may be saving what this one couldn't.
  if (!held.has(talk.id)) await hold(talk.id);
  try {
    const recordId = await archiveSession(await sendTalk(talk, draft), say);
    if (recordId) forgetTalk(talk);
    return recordId;
  } finally {
    letGo(talk.id);
  }
}

async function sendTalk(talk: OwnTalk, draft: SessionDraft): Promise<TranslateSession> {
  const kept = { ...keptTalks().find(({ id }) => id === talk.id), ...talk, draft };
  if (talk.owner !== dataOwner()) {
    keep(kept);
    throw new Error('another user is signed in');
  }
  const earlier = kept.sent ? await findSaved(kept) : undefined;
  // The talk itself remembers it too: another window may save the copy, and remove it.
  talk.sent = true;
  keep({ ...kept, sent: true });
  const session = earlier ?? (await create<TranslateSession>(API.translateSessions, draft));
  if (!earlier) isNewlySaved.add(session);
  keep({ ...kept, sent: true, session: session.id });
  return session;
}

/** Only the sources: translations may have been added since. */
const wordsOf = ({ segments }: Pick<SessionDraft, 'segments'>) => listOf(segments).map(({ src }) => src).filter(Boolean).join('\n');

/** What the service has of an earlier attempt, whose answer may have been lost. */
async function findSaved(talk: KeptTalk): Promise<TranslateSession | undefined> {
  const { kind, duration_sec } = talk.draft;
  const sessions = sessionsOf(await read(API.translateSessionsOf(MOST_LISTED, kind)));
  const saved = sessions.find((one) => one.id === talk.session || (one.duration_sec === duration_sec && wordsOf(one) === wordsOf(talk.draft)));
  const isExpired = Date.now() - parseInt(talk.id) > SERVICE_KEEPS_MS;
  if (saved || !talk.session || isExpired) return saved;
  if (sessions.length >= MOST_LISTED) throw new Error('newer ones hide whether the service still has it');
  forgetTalk(talk);
  throw new Error('the user has deleted it');
}

/** For a talk that nobody looks at any more. If it fails, the copy on the device has its turn later. */
export async function saveQuietly(talk: OwnTalk, draft: SessionDraft): Promise<boolean> {
  if (!draft.segments?.length) {
    forgetTalk(talk);
    return false;
  }
  try {
    await saveTalk(talk, draft, () => undefined);
    return true;
  } catch {
    return false;
  }
}

/** Waits for what is being saved already, and saves what earlier visits couldn't; true when there was something. */
export async function saveLostTalks(): Promise<boolean> {
  await wordsAreBack();
  const lost = keptTalks().filter(({ id }) => !held.has(id));
  const own = [...held.values()].map(({ over }) => over);
  await Promise.all(own);
  let saved = own.length > 0;
  for (const { id, owner } of lost) {
    if (owner !== dataOwner() || held.has(id) || !(await hold(id, true))) continue;
    // Another window may have saved it since.
    const talk = keptTalks().find((kept) => kept.id === id);
    if (!talk) letGo(id);
    else if (await saveLost(talk)) saved = true;
  }
  return saved;
}

async function saveLost(talk: KeptTalk): Promise<boolean> {
  const { id, owner } = talk;
  const draft = await hearRest(id, talk.draft).catch(() => undefined);
  if (!draft && !(await isDeafForLong(talk))) {
    letGo(id);
    return false;
  }
  const whole = withoutGaps(draft ?? talk.draft);
  keep({ ...talk, draft: whole });
  await dropUnheard(id).catch(() => undefined);
  return saveQuietly({ id, owner }, whole);
}

/** What was understood doesn't wait for the rest for ever. Without a network, all of it does. */
async function isDeafForLong(talk: KeptTalk): Promise<boolean> {
  const { deafSince = Date.now() } = talk;
  try {
    await read(API.translateSessionsOf(1));
  } catch {
    return false;
  }
  keep({ ...talk, deafSince });
  return Date.now() - deafSince > REST_WAITS_MS;
}
