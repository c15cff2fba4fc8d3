import { nothing } from 'lit-html';
import type { Recording } from '../../core';
import { languageOf, type Side } from './languages';
import { translatedMinutes, translatedTranscript } from './translations';

/** The recording with its minutes in the chosen language, for display only. Changes are made to the recording itself. */
export function withTranslatedMinutes(record: Recording): Recording {
  const texts = translatedMinutes(record);
  if (!texts) return record;
  const { title, summary, decisions, todos } = record;
  return {
    ...record,
    title: texts.title || title,
    summary: texts.summary || summary,
    decisions: decisions?.map((decision, index) => texts.decisions?.[index] || decision),
    // Only the title is translated: owner and due date may have changed since.
    todos: todos?.map((todo, index) => ({ ...todo, title: texts.todos?.[index] || todo.title })),
  };
}

/** The `lang` attribute of a text. Until a translation has arrived, the original is shown. */
export const langOf = (record: Recording, side: Side, isTranslated: boolean) => (isTranslated ? languageOf(record, side) : nothing);

/** One translation per sentence; undefined if their number differs from the number of sentences. */
export function translatedSentences(record: Recording): string[] | undefined {
  const items = translatedTranscript(record)?.items;
  return items && items.length === record.segments?.length ? items : undefined;
}

/** Replaces either all titles or none. */
export function withTranslatedTitles<Chapter extends { title?: string }>(record: Recording, chapters: Chapter[]): Chapter[] {
  const titles = translatedTranscript(record)?.chapters;
  return titles?.length === chapters.length
    ? chapters.map((chapter, index) => ({ ...chapter, title: titles[index] || chapter.title }))
    : chapters;
}
