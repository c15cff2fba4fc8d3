import { recordings, toast, type Recording, type RecordTodo } from '../../core';
import { languageName } from '../../core/ui/languages';
import { API, send, whenUserLeaves } from '../../net';
import { asText } from '../../net/list-of';
import type { Labels } from '../content/mind-tree';
import { isShown } from '../shown';
import { repaintInPlace } from '../transcript/scroll-position';
import { chooseLanguage, isTranslated, languageOf, ownLanguage, type Side } from './languages';

// Translations of a recording, requested when something on screen is shown in the chosen language. The recording's own
// texts stay untouched: `apply-translation.ts` lays the translated ones over a copy.

interface Minutes {
  title?: string;
  summary?: string;
  decisions?: string[];
  /** The titles of the todos. */
  todos?: string[];
}

interface Transcript {
  /** One translation per sentence. */
  items: string[];
  chapters?: string[];
  mind_map?: Labels;
}

interface Translation<Texts> {
  /** The text that was translated: once that changes, the translation is outdated. Null has it requested again. */
  source?: string | null;
  /** `waiting`: until fewer than `MOST_AT_ONCE` are requested. Redraws that need it try again, also when another one has ended. */
  state: 'waiting' | 'asking' | 'ready' | 'failed';
  texts?: Texts;
}

interface Translator<Texts> {
  side: Side;
  source(record: Recording): string | undefined;
  /** A translation that came with the recording itself. */
  stored?(record: Recording, language: string): Texts | undefined;
  ask(id: string, language: string): Promise<Texts | undefined>;
  failure: string;
}

/** By recording, side and language. */
const known = new Map<string, Translation<Minutes | Transcript>>();

/** Keeps each text at its index, "" for a missing one: there the original is shown. */
const textsByIndex = (value: unknown, textOf = asText) => (Array.isArray(value) ? value.map(textOf) : undefined);

/** Translated minutes as the service sends them: like those of a recording. */
type Fields = Pick<Recording, 'title' | 'summary' | 'decisions' | 'todos'>;

const minutesFrom = (fields?: Fields): Minutes | undefined => fields && {
  title: asText(fields.title),
  summary: asText(fields.summary),
  decisions: textsByIndex(fields.decisions),
  todos: textsByIndex(fields.todos, (todo) => asText((todo as Partial<RecordTodo> | null)?.title)),
};

/** The reply comes after everything has been translated, which takes minutes for a long transcript. */
const TRANSLATING_MS = 180_000;

const translate = <Reply extends object>(address: string, target_lang: string) =>
  send<Reply>('POST', address, { target_lang }, { timeoutMs: TRANSLATING_MS });

const minutes: Translator<Minutes> = {
  side: 'minutes',
  source: ({ summary, decisions, todos = [] }) => JSON.stringify([summary, decisions, todos.map(({ title }) => title)]),
  stored: ({ metadata }, language) => minutesFrom(metadata?.translations?.[language] as Fields | undefined),
  ask: async (id, language) => {
    const { fields } = await translate<{ fields?: Fields }>(API.recordMinutesIn(id), language);
    return minutesFrom(fields);
  },
  failure: '翻译失败，已恢复中文',
};

const transcript: Translator<Transcript> = {
  side: 'transcript',
  source: (record) => record.transcript,
  ask: async (id, language) => {
    const reply = await translate<Partial<Transcript>>(API.recordTranscriptIn(id), language);
    const items = textsByIndex(reply.items);
    return items && { ...reply, items, chapters: textsByIndex(reply.chapters) };
  },
  failure: '翻译失败，已恢复原文',
};

/** Browsers open six connections to a server over HTTP/1.1. Translations take minutes: the rest are for what the user does meanwhile. */
const MOST_AT_ONCE = 3;

const keyOf = ({ id }: Recording, side: Side, language: string) => `${id}:${side}:${language}`;

export function isTranslating(record: Recording, side: Side): boolean {
  const { state } = known.get(keyOf(record, side, languageOf(record, side))) ?? {};
  return state === 'waiting' || state === 'asking';
}

/** Undefined when the original is to be shown, or while its translation is still being fetched. */
function translationOf<Texts extends Minutes | Transcript>(record: Recording, translator: Translator<Texts>): Texts | undefined {
  const { side } = translator;
  if (!isTranslated(record, side)) return undefined;
  const language = languageOf(record, side);
  const key = keyOf(record, side, language);
  const latest = known.get(key) as Translation<Texts> | undefined;
  const source = translator.source(record);
  if (latest?.state === 'asking') return undefined;
  if (latest && latest.source === source) return latest.texts;
  // After the minutes were rewritten, the recording may still carry the translation of earlier ones.
  const texts = latest ? undefined : translator.stored?.(record, language);
  if (texts) {
    known.set(key, { source, state: 'ready', texts });
    return texts;
  }
  const isFull = [...known.values()].filter(({ state }) => state === 'asking').length >= MOST_AT_ONCE;
  if (isFull) known.set(key, { source: null, state: 'waiting' });
  else void ask(record, translator, language);
  return undefined;
}

async function ask<Texts extends Minutes | Transcript>(record: Recording, translator: Translator<Texts>, language: string): Promise<void> {
  const { side } = translator;
  const key = keyOf(record, side, language);
  const asked: Translation<Texts> = { source: translator.source(record), state: 'asking' };
  known.set(key, asked);
  asked.texts = await translator.ask(record.id, language).catch(() => undefined);
  asked.state = asked.texts ? 'ready' : 'failed';
  // Also requests the translation of a text that changed in the meantime; that request reports its own result.
  repaintInPlace();
  const now = recordings.get(record.id) ?? record;
  if (known.get(key) !== asked || languageOf(now, side) !== language) return;
  // On another recording's screen the message would seem to be about that recording.
  const tell = (text: string) => isShown(record.id) && toast(text);
  if (asked.texts) {
    if (!isTranslating(now, 'minutes') && !isTranslating(now, 'transcript')) tell(`已切换至 ${languageName(language)}`);
    return;
  }
  tell(translator.failure);
  const own = ownLanguage(now, 'transcript');
  // If minutes and transcript have different own languages, only "no choice" shows both in the original.
  chooseLanguage(now, own === ownLanguage(now, 'minutes') ? own : undefined);
}

export const translatedMinutes = (record: Recording) => translationOf(record, minutes);

export const translatedTranscript = (record: Recording) => translationOf(record, transcript);

/** Allows another try for failed translations. Called when the user chooses a language: nothing else repeats them. */
export function forgetFailures({ id }: Recording): void {
  for (const [key, latest] of known) if (latest.state === 'failed' && key.startsWith(`${id}:`)) latest.source = null;
}

whenUserLeaves(() => known.clear());
