export type * from './recording';
export { timeOf } from './created';
export { isListFresh, showCachedList } from './list';
export { lastOpened, openRecord, showCachedRecord } from './open-record';
export * from './progress';
export { RecordingList, recordings } from './recordings';
export { reprocess } from './reprocess';

import { installList } from './list';
import { installOpenRecord } from './open-record';

export function installRecordsStore(): void {
  installList();
  installOpenRecord();
}
