import type { Recording } from './recording';

/** Ids of imports that are short spoken notes. */
let noteImports: { [id: string]: true } = {};

export const setNoteImports = (ids: typeof noteImports) => void (noteImports = ids);
export const isNote = ({ metadata }: Recording) => noteImports[metadata?.import_id ?? ''] === true;

/** The title of a recording; for a spoken note, its text. */
export const recordName = (record: Recording) => (isNote(record) && (record.transcript_preview || record.summary)) || record.title || '未命名';
