import { recordings, toast, type Recording, type RecordTodo } from '../../core';
import { nameInRecord } from '../../core/todos';
import { languageName } from '../../core/ui/languages';
import { API, send, whenUserLeaves } from '../../net';
import { isShown, repaint } from '../shown';
import { chooseLanguage, isTranslated, languageOf, ownLanguage, type Side } from './languages';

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

interface Translator<Texts> {
  side: Side;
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

const minutes: Translator<Minutes> = {
  side: 'minutes',
  source: ({ summary, decisions, todos = [] }) => JSON.stringify([summary, decisions, todos.map(nameInRecord)]),
  stored: ({ metadata }, language) => minutesFrom(metadata?.translations?.[language] as Minutes | undefined),
  ask: async (id, language) => {
    const { fields } = await translate<{ fields?: Minutes }>(API.recordMinutesIn(id), language);
    return minutesFrom(fields);
  },
  failure: '翻译失败，已恢复中文',
  known: new Map(),
};

const words: Translator<Words> = {
  side: 'words',
  source: ({ transcript }) => transcript,
  ask: async (id, language) => {
    const reply = await translate<Partial<Words>>(API.recordWordsIn(id), language);
    const items = textsByPlace(reply.items);
    return items && { ...reply, items, chapters: textsByPlace(reply.chapters) };
  },
  failure: '翻译失败，已恢复原文',
  known: new Map(),
};

const translators = { minutes, words };

const keyOf = ({ id }: Recording, language: string) => `${id}:${language}`;

export function isTranslating(record: Recording, side: Side): boolean {
  return translators[side].known.get(keyOf(record, languageOf(record, side)))?.state === 'asking';
}

/** Undefined while the recording is to be read as it is, or its translation isn't there yet. */
function translationOf<Texts>(record: Recording, translator: Translator<Texts>): Texts | undefined {
  const { side, known } = translator;
  if (!isTranslated(record, side)) return undefined;
  const language = languageOf(record, side);
  const key = keyOf(record, language);
  const latest = known.get(key);
  const of = translator.source(record);
  if (latest?.state === 'asking') return undefined;
  if (latest && latest.of === of) return latest.texts;
  const texts = translator.stored?.(record, language);
  // What came along with an earlier text may still do so after that has been written anew.
  if (texts && JSON.stringify(texts) !== JSON.stringify(latest?.texts)) {
    known.set(key, { of, state: 'ready', texts });
    return texts;
  }
  void ask(record, translator, language);
  return undefined;
}

async function ask<Texts>(record: Recording, translator: Translator<Texts>, language: string): Promise<void> {
  const { side, known } = translator;
  const key = keyOf(record, language);
  const asked: Translation<Texts> = { of: translator.source(record), state: 'asking' };
  known.set(key, asked);
  asked.texts = await translator.ask(record.id, language).catch(() => undefined);
  asked.state = asked.texts ? 'ready' : 'failed';
  // What was written anew meanwhile is asked for with this, and tells of itself.
  repaint();
  const now = recordings.get(record.id) ?? record;
  if (known.get(key) !== asked || languageOf(now, side) !== language) return;
  // On another recording's screen it would seem to be about that one.
  const tell = (text: string) => isShown(record.id) && toast(text);
  if (asked.texts) {
    const isComplete = [minutes, words].every((other) => other.known.get(key)?.state !== 'asking');
    if (isComplete) tell(`已切换至 ${languageName(language)}`);
    return;
  }
  tell(translator.failure);
  const own = ownLanguage(now, 'words');
  // Where the sides have different ones, no single choice leaves both as they are.
  chooseLanguage(now, own === ownLanguage(now, 'minutes') ? own : undefined);
}

export const minutesOf = (record: Recording) => translationOf(record, minutes);

export const wordsOf = (record: Recording) => translationOf(record, words);

/** Another try for what failed before: only the user asks for it. */
export function forgetFailures({ id }: Recording): void {
  for (const { known } of [minutes, words]) {
    for (const [key, { state }] of known) if (state === 'failed' && key.startsWith(`${id}:`)) known.delete(key);
  }
}

whenUserLeaves(() => {
  for (const { known } of [minutes, words]) known.clear();
});
