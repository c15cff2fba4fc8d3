export type * from './recording';
export { requestReprocess } from './reprocess';
export {
  awaitedRecord, installRecordsStore, isArchivedTranslation, isListFresh, lastOpened, openRecord, recordings, showCachedList, showCachedRecord,
} from './store';
