import { API, dataOwner, loadJson, read, saveItem, saveJson, send } from '../../net';
import { archiveSession } from './archive';
import type { SessionDraft, TranslateSession } from './session';

// A spoken translation exists only in the page until it is saved. A copy is kept on the device meanwhile, so that a
// killed page or a lost network costs nothing that was said.

const UNSAVED = 'od_talk_unsaved';
const LOCK = 'od-talk';

interface KeptTalk {
  /** It waits for this user to come back. */
  owner?: string;
  draft: SessionDraft;
  /** It was sent once, and the service may have it although no answer came. */
  sent?: boolean;
}

/** Talks of this page that are running or being saved. */
let own = 0;

/** Call it as the talk grows; a newer state takes the place of the older one. */
export function keepTalk(draft: SessionDraft): void {
  if (draft.segments?.length) keep({ draft });
}

function keep(talk: KeptTalk): void {
  saveJson(UNSAVED, { ...talk, owner: dataOwner() } satisfies KeptTalk);
}

export function forgetTalk(): void {
  saveItem(UNSAVED, null);
}

/** Until the signal aborts, nobody takes the kept talk for a lost one, in other tabs neither. */
export function ownTalk(signal: AbortSignal): void {
  own++;
  signal.addEventListener('abort', () => own--, { once: true });
  const ended = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve(), { once: true }));
  void navigator.locks?.request(LOCK, { ifAvailable: true }, () => ended);
}

export async function saveTalk(draft: SessionDraft): Promise<TranslateSession> {
  const kept = loadJson<KeptTalk>(UNSAVED);
  own++;
  try {
    const earlier = kept?.sent ? await findSaved(draft) : undefined;
    keep({ draft, sent: true });
    const session = earlier ?? (await send<TranslateSession>('POST', API.translateSessions, draft));
    forgetTalk();
    return session;
  } finally {
    own--;
  }
}

/** What the service has of an attempt whose answer was lost. */
async function findSaved({ kind, title, duration_sec, turns }: SessionDraft): Promise<TranslateSession | undefined> {
  const { items = [] } = await read<{ items?: TranslateSession[] }>(API.translateSessionsOf(10, kind));
  return items.find((saved) => saved.title === title && saved.duration_sec === duration_sec && saved.turns === turns);
}

/** For a talk that nobody looks at any more. If it fails, the copy on the device has its turn later. */
export async function saveQuietly(draft: SessionDraft): Promise<boolean> {
  if (!draft.segments?.length) return false;
  try {
    await archiveSession(await saveTalk(draft), () => undefined);
    return true;
  } catch {
    return false;
  }
}

/** Saves what an earlier visit couldn't; true when there was something. */
export async function saveLostTalk(): Promise<boolean> {
  if (!loadJson(UNSAVED)) return false;
  const rescue = async (free: unknown = true) => {
    const kept = free && own === 0 ? loadJson<KeptTalk>(UNSAVED) : null;
    return kept !== null && kept.owner === dataOwner() && saveQuietly(kept.draft);
  };
  return navigator.locks ? navigator.locks.request(LOCK, { ifAvailable: true }, rescue) : rescue();
}
