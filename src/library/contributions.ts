import type { TemplateResult } from 'lit-html';
import type { Recording } from '../core';
import { setNoteImports } from '../core/records/name';
import type { TaskRow } from './task-rows';

// Rows and notes that later features add to the list.

const sources: (() => TaskRow[])[] = [];

export const contributedRows = () => sources.flatMap((rows) => rows());
export const addRows = (rows: () => TaskRow[]) => void sources.push(rows);

/** Short spoken notes among the recordings. */
export interface Notes {
  /** Imports that belong to notes. */
  importIds: { [id: string]: true };
  /** The controls after a note's text. */
  actions(note: Recording): TemplateResult;
}

let notes: Notes | undefined;

export const currentNotes = () => notes;

export function setNotes(changed: Notes): void {
  notes = changed;
  setNoteImports(changed.importIds);
}
