import type { TemplateResult } from 'lit-html';
import type { Recording } from '../core';
import { setNoteImports } from '../core/records/name';
import type { TaskRow } from './task-rows';

// What later features bring into the list.

const sources: (() => TaskRow[])[] = [];

export const contributedRows = () => sources.flatMap((rows) => rows());
export const addRows = (rows: () => TaskRow[]) => void sources.push(rows);

/** Short spoken notes among the recordings. */
export interface Notes {
  /** The imports that they came with. */
  importIds: { [id: string]: true };
  /** What stands behind a note's text. */
  actions(note: Recording): TemplateResult;
}

let notes: Notes | undefined;

export const currentNotes = () => notes;

export function setNotes(changed: Notes): void {
  notes = changed;
  setNoteImports(changed.importIds);
}
