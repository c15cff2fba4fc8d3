export type * from './recording';
export { timeOf } from './created';
export { isListFresh, showCachedList } from './list';
export { isOpening, lastOpened, openRecord, showCachedRecord } from './open-record';
export * from './progress';
export { RecordingList } from './recordings';
export { reprocess } from './reprocess';

import { installList } from './list';
import { installOpenRecord } from './open-record';
import { readRecording, refreshRecording } from './read-recording';
import { recordings as held } from './recordings';

/** All recordings that the page knows, by id. All screens show these copies. */
export const recordings = { ...held, read: readRecording, refresh: refreshRecording };

export function installRecordsStore(): void {
  installList();
  installOpenRecord();
}
