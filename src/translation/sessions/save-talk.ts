import { API, dataOwner, loadJson, read, saveItem, saveJson, send } from '../../net';
import { archiveSession, isNewlySaved } from './archive';
import { sessionsOf, type SessionDraft, type TranslateSession } from './session';

// A spoken translation exists only in the page until it is saved, and what isn't archived the service throws away after
// a week. A copy is kept on the device until then, so that a killed page or a lost network costs nothing that was said.
// Without a network there may be several.

const UNSAVED = 'od_talk_unsaved';
const LOCK = 'od-talk';
/** So long the service keeps what isn't archived. */
const SERVICE_KEEPS_MS = 7 * 86_400_000;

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
}

/** Talks of this page that are running or being saved. */
let own = 0;

function keptTalks(): KeptTalk[] {
  const kept = loadJson<unknown>(UNSAVED);
  return Array.isArray(kept) ? kept : [];
}

function keep(talk: KeptTalk): void {
  saveJson(UNSAVED, [...keptTalks().filter(({ id }) => id !== talk.id), talk]);
}

/** Call it as the talk grows; a newer state takes the place of the older one. */
export function keepTalk(talk: OwnTalk, draft: SessionDraft): void {
  if (draft.segments?.length) keep({ ...talk, draft });
}

export function forgetTalk(forgotten: OwnTalk): void {
  const others = keptTalks().filter(({ id }) => id !== forgotten.id);
  if (others.length > 0) saveJson(UNSAVED, others);
  else saveItem(UNSAVED, null);
}

/** A new talk of the signed-in user. Until the signal aborts, nobody takes a kept talk for a lost one, in other tabs neither. */
export function ownTalk(signal: AbortSignal): OwnTalk {
  own++;
  signal.addEventListener('abort', () => own--, { once: true });
  const ended = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve(), { once: true }));
  void navigator.locks?.request(LOCK, { ifAvailable: true }, () => ended);
  return { id: `${Date.now()}-${Math.random()}`, owner: dataOwner() };
}

/** Keeps its copy: call `forgetTalk` once it is archived too. */
export async function saveTalk(talk: OwnTalk, draft: SessionDraft): Promise<TranslateSession> {
  const kept = { ...keptTalks().find(({ id }) => id === talk.id), ...talk, draft };
  if (talk.owner !== dataOwner()) {
    keep(kept);
    throw new Error('another user is signed in');
  }
  own++;
  try {
    const earlier = kept.sent ? await findSaved(kept) : undefined;
    // The talk itself remembers it too: another window may save the copy, and remove it.
    talk.sent = true;
    keep({ ...kept, sent: true });
    const session = earlier ?? (await send<TranslateSession>('POST', API.translateSessions, draft));
    if (!earlier) isNewlySaved.add(session);
    keep({ ...kept, sent: true, session: session.id });
    return session;
  } finally {
    own--;
  }
}

/** What the service has of an earlier attempt, whose answer may have been lost. */
async function findSaved(talk: KeptTalk): Promise<TranslateSession | undefined> {
  const { kind, title, duration_sec, turns } = talk.draft;
  const sessions = sessionsOf(await read(API.translateSessionsOf(50, kind)));
  const saved = sessions.find((one) => one.id === talk.session || (one.title === title && one.duration_sec === duration_sec && one.turns === turns));
  const isExpired = Date.now() - parseInt(talk.id) > SERVICE_KEEPS_MS;
  if (saved || !talk.session || isExpired) return saved;
  forgetTalk(talk);
  throw new Error('the user has deleted it');
}

/** For a talk that nobody looks at any more. If it fails, the copy on the device has its turn later. */
export async function saveQuietly(talk: OwnTalk, draft: SessionDraft): Promise<boolean> {
  if (!draft.segments?.length) return false;
  try {
    if (await archiveSession(await saveTalk(talk, draft), () => undefined)) forgetTalk(talk);
    return true;
  } catch {
    return false;
  }
}

/** Saves what earlier visits couldn't; true when there was something. */
export async function saveLostTalks(): Promise<boolean> {
  if (keptTalks().length === 0) return false;
  const rescue = async (free: unknown = true) => {
    let saved = false;
    for (const { id, owner, draft } of free && own === 0 ? keptTalks() : []) {
      if (owner === dataOwner() && (await saveQuietly({ id, owner }, draft))) saved = true;
    }
    return saved;
  };
  return navigator.locks ? navigator.locks.request(LOCK, { ifAvailable: true }, rescue) : rescue();
}
