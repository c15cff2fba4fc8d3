// Groups of global search results, in the order in which they are shown.
import { foundArtifacts, foundTodos } from './assistant/found-work';
import { foundPeople } from './memory/found-people';
import type { ResultKind } from './search';
import { openSearch } from './search/panel';
import { foundRecordings } from './search/recordings';
import { foundTranslations } from './translation/found-translations';

export const RESULTS: ResultKind[] = [foundRecordings, foundTranslations, foundTodos, foundArtifacts, foundPeople];

/** Imports the panel too: of two imports at once that fail, `fetchAhead` would mark only one. */
export const searchAll = () => openSearch(RESULTS);
