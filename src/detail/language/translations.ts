import { recordings, toast, type Recording, type RecordTodo } from '../../core';
import { inTurn } from '../../core/records/in-turn';
import { nameInRecord } from '../../core/todos';
import { languageName } from '../../core/ui/languages';
import { API, send, whenUserLeaves } from '../../net';
import { saveMetadata } from '../save-metadata';
import { isShown, repaint } from '../shown';
import { chosenLanguage, MINUTES_LANGUAGE, spokenLanguage } from './languages';

// Translations of a recording, asked for when something on screen is to be read in its chosen language. They are laid
// over the recording, whose own texts stay what they are.

interface Minutes {
  title?: string;
  summary?: string;
  decisions?: string[];
  todos?: RecordTodo[];
}

interface Words {
  /** One for each sentence. */
  items: string[];
  chapters?: string[];
  mind_map?: { [label: string]: string };
}

interface Translation<Texts> {
  /** The text that was translated: another one has another translation. */
  of?: string;
  state: 'asking' | 'ready' | 'failed';
  texts?: Texts;
}

interface Side<Texts> {
  /** The language in which this side needs no translation. */
  own(record: Recording): string;
  source(record: Recording): string | undefined;
  /** What the service has already sent along. */
  stored?(record: Recording, language: string): Texts | undefined;
  ask(id: string, language: string): Promise<Texts | undefined>;
  failure: string;
  known: Map<string, Translation<Texts>>;
}

/** Each text belongs to what stands at its place; where there is none, the original is read. */
const textsByPlace = (value: unknown) => (Array.isArray(value) ? value.map((text) => (typeof text === 'string' ? text : '')) : undefined);

const minutesFrom = (fields?: Minutes): Minutes | undefined => fields && { ...fields, decisions: textsByPlace(fields.decisions) };

/** The service translates all of it before it answers, hours of words too. */
const TRANSLATING_MS = 180_000;

const translate = <Reply extends object>(address: string, target_lang: string) =>
  send<Reply>('POST', address, { target_lang }, { timeoutMs: TRANSLATING_MS });

const minutes: Side<Minutes> = {
  own: () => MINUTES_LANGUAGE,
  source: ({ summary, decisions, todos = [] }) => JSON.stringify([summary, decisions, todos.map(nameInRecord)]),
  stored: ({ metadata }, language) => minutesFrom(metadata?.translations?.[language] as Minutes | undefined),
  ask: async (id, language) => {
    const { fields } = await translate<{ fields?: Minutes }>(API.recordMinutesIn(id), language);
    return minutesFrom(fields);
  },
  failure: '翻译失败，已恢复中文',
  known: new Map(),
};

const words: Side<Words> = {
  own: spokenLanguage,
  source: ({ transcript }) => transcript,
  ask: async (id, language) => {
    const reply = await translate<Partial<Words>>(API.recordWordsIn(id), language);
    const items = textsByPlace(reply.items);
    return items && { ...reply, items, chapters: textsByPlace(reply.chapters) };
  },
  failure: '翻译失败，已恢复原文',
  known: new Map(),
};

const SIDES = { minutes, words };
export type SideName = keyof typeof SIDES;

/** Choices that the service hasn't taken in: a record that is read again meanwhile doesn't know of them. */
const unsaved = new Map<string, string>();

/** Recordings whose translation failed: until the next choice both of their sides stand as they are. */
const untranslated = new Set<string>();

export function languageOf(record: Recording, side: SideName): string {
  if (untranslated.has(record.id)) return SIDES[side].own(record);
  return unsaved.get(record.id) ?? chosenLanguage(record) ?? SIDES[side].own(record);
}

export function isTranslated(record: Recording, side: SideName): boolean {
  return languageOf(record, side) !== SIDES[side].own(record);
}

const keyOf = ({ id }: Recording, language: string) => `${id}:${language}`;

export function isTranslating(record: Recording, side: SideName): boolean {
  return SIDES[side].known.get(keyOf(record, languageOf(record, side)))?.state === 'asking';
}

/** Undefined while the recording is to be read as it is, or its translation isn't there yet. */
function translationOf<Texts>(record: Recording, name: SideName, side: Side<Texts>): Texts | undefined {
  if (!isTranslated(record, name)) return undefined;
  const language = languageOf(record, name);
  const key = keyOf(record, language);
  const known = side.known.get(key);
  const of = side.source(record);
  if (known?.state === 'asking') return undefined;
  if (known && known.of === of) return known.texts;
  const texts = side.stored?.(record, language);
  // What came along with an earlier text may still do so after that has been written anew.
  if (texts && JSON.stringify(texts) !== JSON.stringify(known?.texts)) {
    side.known.set(key, { of, state: 'ready', texts });
    return texts;
  }
  void ask(record, name, side, language);
  return undefined;
}

async function ask<Texts>(record: Recording, name: SideName, side: Side<Texts>, language: string): Promise<void> {
  const key = keyOf(record, language);
  const asked: Translation<Texts> = { of: side.source(record), state: 'asking' };
  side.known.set(key, asked);
  asked.texts = await side.ask(record.id, language).catch(() => undefined);
  asked.state = asked.texts ? 'ready' : 'failed';
  if (side.known.get(key) !== asked) return;
  const now = recordings.get(record.id) ?? record;
  if (languageOf(now, name) === language) {
    const isComplete = [minutes, words].every(({ known }) => known.get(key)?.state !== 'asking');
    // On another recording's screen it would seem to be about that one.
    const tell = (text: string) => isShown(record.id) && toast(text);
    if (!asked.texts) {
      tell(side.failure);
      untranslated.add(record.id);
      forgetLanguage(now);
    } else if (isComplete) tell(`已切换至 ${languageName(language)}`);
  }
  repaint();
}

export const minutesOf = (record: Recording) => translationOf(record, 'minutes', minutes);

export const wordsOf = (record: Recording) => translationOf(record, 'words', words);

/** Holds for this recording alone, at once; the service keeps it for the next time. */
export function chooseLanguage(record: Recording, lang: string): void {
  untranslated.delete(record.id);
  keepLanguage(record, lang);
}

function keepLanguage({ id }: Recording, lang: string): void {
  unsaved.set(id, lang);
  recordings.amend(id, ({ metadata }) => ({ metadata: { ...metadata, view_lang: lang } }));
  void saveLanguage(id);
  repaint();
}

/** Tells the service of a choice that it doesn't know yet. What can't be saved (false) still holds for as long as the page lives. */
export function saveLanguage(id: string): Promise<boolean> {
  const saved = saving.get(id) ?? sendLanguages(id).finally(() => saving.delete(id));
  saving.set(id, saved);
  return saved;
}

const saving = new Map<string, Promise<boolean>>();

/** One after another: on a bad line, the choice before would overtake the last one. */
async function sendLanguages(id: string): Promise<boolean> {
  for (let lang = unsaved.get(id); lang; lang = unsaved.get(id)) {
    const isSaved = await inTurn(id, () => send('POST', API.recordViewLanguage(id), { lang })).then(() => true, () => false);
    if (unsaved.get(id) !== lang) continue;
    if (!isSaved) return false;
    unsaved.delete(id);
  }
  return true;
}

/** Each side stands in its own language again, also the next time. */
function forgetLanguage(record: Recording): void {
  const own = words.own(record);
  if (own === minutes.own(record)) return keepLanguage(record, own);
  // No single choice says that: one side would be translated into the other's language.
  unsaved.delete(record.id);
  void saveMetadata(record.id, () => ({ view_lang: undefined })).catch(() => undefined);
}

/** Another try for what failed before: only the user asks for it. */
export function forgetFailures({ id }: Recording): void {
  for (const { known } of [minutes, words]) {
    for (const [key, { state }] of known) if (state === 'failed' && key.startsWith(`${id}:`)) known.delete(key);
  }
}

whenUserLeaves(() => {
  for (const { known } of [minutes, words]) known.clear();
  unsaved.clear();
  untranslated.clear();
});
