import { API, dataOwner, listOf, read } from '../../net';
import { create } from '../../net/create';
import { archiveSession, isNewlySaved } from './archive';
import { ownTalksAreOver, forgetTalk, hold, isHeld, keep, keptTalks, letGo, type KeptTalk, type OwnTalk } from './kept-talks';
import { sessionsOf, withoutGaps, type SessionDraft, type TranslateSession } from './session';
import { dropUnheard, hearRest } from './unheard-speech';

/** So long the service keeps what isn't archived. */
const SERVICE_KEEPS_MS = 7 * 86_400_000;
const MOST_LISTED = 50;
/** So long a talk waits for a service that answers, but can't hear the rest of it. */
const REST_WAITS_MS = 3_600_000;

/**
 * Saves a talk and makes a recording of it. Gives the recording's id, nothing when only that has failed. What isn't done
 * yet stays on the device, and may be asked for again from any window.
 */
export async function saveTalk(talk: OwnTalk, draft: SessionDraft, say?: (message: string) => void): Promise<string | undefined> {
  // Another window may be saving what this one couldn't.
  if (!isHeld(talk.id)) await hold(talk.id);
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
  const lost = keptTalks().filter(({ id }) => !isHeld(id));
  let saved = await ownTalksAreOver();
  for (const { id, owner } of lost) {
    if (owner !== dataOwner() || isHeld(id) || !(await hold(id, true))) continue;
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
