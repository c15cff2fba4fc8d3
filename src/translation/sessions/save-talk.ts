import { API, dataOwner, read } from '../../net';
import { create } from '../../net/create';
import { archiveSession, type Say } from './archive';
import {
  forgetTalk, holdTalk, isTalkHeld, keptTalks, releaseTalk, storeTalk, waitForOwnTalks, type KeptTalk, type OwnTalk,
} from './kept-talks';
import { linesOf, sessionOf, sessionsOf, withoutGaps, type SessionDraft, type TranslateSession } from './session';
import { dropUnheard, hearRest } from './unheard-speech';

/** The service deletes sessions that aren't archived after this time. */
const SERVICE_KEEPS_MS = 7 * 86_400_000;
const MOST_LISTED = 50;
/** How long a talk waits for a service that answers, but doesn't take the audio that is left. */
const REST_WAITS_MS = 3_600_000;
/** The first such failure, by talk. Not stored, because two tries hours apart don't show that the service refuses the audio. */
const deafSince = new Map<string, number>();

/**
 * Saves a talk as a session and archives it as a recording. Returns the recording's id, or undefined when only archiving
 * has failed. A talk that isn't archived stays on the device, and any window may try again.
 */
export async function saveTalk(talk: OwnTalk, draft: SessionDraft, say?: Say): Promise<string | undefined> {
  // Another window may be saving the talk after a failure here.
  if (!isTalkHeld(talk.id)) await holdTalk(talk.id);
  try {
    const recordId = await sendAndArchive(talk, draft, say);
    if (recordId) forgetTalk(talk);
    return recordId;
  } finally {
    releaseTalk(talk.id);
  }
}

async function sendAndArchive(talk: OwnTalk, draft: SessionDraft, say?: Say): Promise<string | undefined> {
  const kept = { ...keptTalks().find(({ id }) => id === talk.id), ...talk, draft };
  if (talk.owner !== dataOwner()) {
    storeTalk(kept);
    throw new Error('another user is signed in');
  }
  const earlier = kept.sent ? await findSaved(kept) : undefined;
  // Noted in the talk too: another window may save the copy, and remove it.
  talk.sent = true;
  storeTalk({ ...kept, sent: true });
  const session = earlier ?? sessionOf({ ...draft, ...(await create<TranslateSession>(API.translateSessions, draft)) });
  storeTalk({ ...kept, sent: true, session: session.id });
  return archiveSession({ ...session, created_at: talk.endedAt ?? session.created_at }, say, !earlier);
}

/** The session of an earlier attempt whose answer was lost. */
async function findSaved(talk: KeptTalk): Promise<TranslateSession | undefined> {
  const { kind, duration_sec } = talk.draft;
  const sessions = sessionsOf(await read(API.translateSessionsOf(MOST_LISTED, kind)));
  // Translations may have been added since.
  const isSame = (one: TranslateSession) => one.duration_sec === duration_sec && linesOf(one, 'src') === linesOf(talk.draft, 'src');
  const saved = sessions.find((one) => one.id === talk.session || isSame(one));
  const isExpired = Date.now() - parseInt(talk.id) > SERVICE_KEEPS_MS;
  if (saved || !talk.session || isExpired) return saved;
  if (sessions.length >= MOST_LISTED) throw new Error('the session may be further down the list');
  forgetTalk(talk);
  throw new Error('the user has deleted the session');
}

/** Saves a talk without messages. After a failure, the stored copy is saved later. */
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

/** Saves the talks that earlier visits couldn't save, and waits for those that are being saved. True when there were any. */
export async function saveLostTalks(): Promise<boolean> {
  const lost = keptTalks().filter(({ id }) => !isTalkHeld(id));
  let saved = await waitForOwnTalks();
  for (const { id, owner } of lost) {
    if (owner !== dataOwner() || isTalkHeld(id) || !(await holdTalk(id, true))) continue;
    // Another window may have saved it since.
    const talk = keptTalks().find((kept) => kept.id === id);
    if (!talk) releaseTalk(id);
    else if (await saveLost(talk)) saved = true;
  }
  return saved;
}

async function saveLost(talk: KeptTalk): Promise<boolean> {
  const { id, owner } = talk;
  const draft = await hearRest(id, talk.draft).catch(() => undefined);
  if (!draft && !(await isRefusedForLong(id))) {
    releaseTalk(id);
    return false;
  }
  const whole = withoutGaps(draft ?? talk.draft);
  storeTalk({ ...talk, draft: whole });
  await dropUnheard(id).catch(() => undefined);
  // The date of the session would be that of its arrival, perhaps days later.
  const endedAt = new Date(parseInt(id) + (whole.duration_sec ?? 0) * 1000).toISOString();
  return saveQuietly({ id, owner, endedAt }, whole);
}

/** True when the service answers, but hasn't taken the rest of the audio for an hour: the talk is saved without that. */
async function isRefusedForLong(talk: string): Promise<boolean> {
  try {
    await read(API.translateSessionsOf(1));
  } catch {
    return false;
  }
  const since = deafSince.get(talk) ?? Date.now();
  deafSince.set(talk, since);
  return Date.now() - since > REST_WAITS_MS;
}
