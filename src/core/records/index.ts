export type * from './recording';
export { timeOf } from './created';
export { isListFresh } from './list';
export { openRecord } from './open-record';
export * from './progress';
export { RecordingList, recordings } from './recordings';
export { reprocess } from './reprocess';

import { installList } from './list';
import { installOpenRecord } from './open-record';

export function installRecordsStore(): void {
  installList();
  installOpenRecord();
}
