import { beginningOf, latest } from '../../core';
import { API, loadJson, read, saveItem, saveJson } from '../../net';
import { create } from '../../net/create';
import { linesOf, sessionsOf } from '../sessions/session';

interface TextHistoryItem {
  src: string;
  dst: string;
  when: string | number;
  /** See `TranslateSession`. */
  lang_pair?: string;
}

const KEY = 'od_text_history';
const STORED = 10;

let items: TextHistoryItem[] = [];
const loads = latest();

/** Newest first. */
export const textHistory = () => items.slice(0, STORED);

/** Shows the stored list at once, and adds the texts of the service. */
export async function loadTextHistory(changed: () => void): Promise<void> {
  const isNewest = loads.begin();
  items = loadJson<TextHistoryItem[]>(KEY) ?? [];
  changed();
  try {
    const sessions = sessionsOf(await read(API.translateSessionsOf(STORED, 'text')));
    if (!isNewest()) return;
    for (const session of sessions) {
      const { created_at: when, lang_pair } = session;
      const [src, dst] = [linesOf(session, 'src'), linesOf(session, 'dst')];
      const same = items.filter((item) => item.src === src);
      if (src && same.length === 0) items.push({ src, dst, when, lang_pair });
      // Earlier versions stored texts without their languages.
      for (const item of same) if (item.dst === dst) item.lang_pair ??= lang_pair;
    }
    changed();
  } catch {
    // the stored list is shown alone
  }
}

export function addToTextHistory(src: string, dst: string, lang_pair: string): void {
  items = [{ src, dst, when: new Date().toISOString(), lang_pair }, ...items].slice(0, STORED);
  saveJson(KEY, items);
  const session = { kind: 'text', lang_pair, title: beginningOf(src, 30), segments: [{ src, dst }] };
  // A failure is silent: only the list of saved translations lacks the text.
  create(API.translateSessions, session).catch(() => undefined);
}

export function clearTextHistory(): void {
  loads.begin();
  items = [];
  saveItem(KEY, null);
}
