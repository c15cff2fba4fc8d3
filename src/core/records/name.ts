import type { Recording } from './recording';

/** The imports that short spoken notes came with. */
let noteImports: { [id: string]: true } = {};

export const setNoteImports = (ids: typeof noteImports) => void (noteImports = ids);
export const isNote = ({ metadata }: Recording) => noteImports[metadata?.import_id ?? ''] === true;

/** What a recording is known by: a spoken note by its words. */
export const nameOf = (record: Recording) => (isNote(record) && (record.transcript_preview || record.summary)) || record.title || '未命名';
