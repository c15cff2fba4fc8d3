import type { PersonStat, TopicStat } from '../assistant';
import { define, opener, publish } from '../core';
import { fetchedAll } from '../core/legacy';
import type { Group, Promised } from './commitments';
import { loadMemory } from './load';
import type { Digest, Portrait, Thread } from './legacy/cards-data';
import type { Pattern } from './pattern';

declare module '../core/app' {
  interface AppOperations {
    /** Everything about one person, in a sheet. */
    _openPersonDrill(name: string): void;
    /** Who spoke of a topic and how it went on, in the same sheet. */
    _openTopicDrill(name: string): void;
    /** Asks under which other names a person appears. */
    _promptMerge(name: string): void;
    /** The recordings behind something that the service has noticed. */
    _openPatternDrill(pattern: Pattern): void;
    /** A short written talk about it. */
    _openReflectionDrawer(seed: Pick<Pattern, 'kind' | 'text'>): void;
    /** The last year with one person. */
    _openTimeTravel(person: string, topic?: string): Promise<void>;
    /** What there is to do about one person. */
    _openPersonSidePanel(person: PersonStat): Promise<void>;
    /** Each gives a memory card new content, where the cards are displayed. */
    _renderMemPeople(data: { people?: PersonStat[] } | null): Promise<void>;
    _renderMemDigest(digest: Digest | null): Promise<void>;
    _renderMemPortrait(portrait: Portrait | null): Promise<void>;
    _renderMemTopics(data: { topics?: TopicStat[] } | null): Promise<void>;
    _renderMemThreads(data: { threads?: Thread[] } | null, digest?: Digest | null): Promise<void>;
    /** Reads projects and last days anew, where they are displayed. */
    _renderMemInline(): Promise<void>;
    /** Each reads its screen anew, where that is shown. */
    loadInsight(): Promise<void>;
    loadInitiatives(): Promise<void>;
    loadConflicts(): Promise<void>;
    loadPreferences(): Promise<void>;
    _renderCommitmentRing(): Promise<void>;
    /** What can be done about one promise. */
    _openCommitSheet(promise: Promised, group: Group): Promise<void>;
    /** Lets the user write a preference of their own. */
    _openPreferenceAddModal(): Promise<void>;
  }
}

declare global {
  interface Window {
    /** Reads anew who meets whom, where that is shown. */
    __kxGraphLoad(): Promise<void>;
  }
}

const legacy = () => import('./legacy/operations');

export function installMemory(): void {
  define({
    loadMemory,
    _openPersonDrill: opener(() => import('./person-sheet').then(({ openPersonSheet }) => openPersonSheet)),
    _openTopicDrill: opener(() => import('./topic-sheet').then(({ openTopicSheet }) => openTopicSheet)),
    _promptMerge: opener(() => import('./merge').then(({ askAliases }) => (name: string) => askAliases(name))),
    _openPatternDrill: opener(() => import('./evidence').then(({ openEvidence }) => (pattern: Pattern) => openEvidence(pattern))),
    _openReflectionDrawer: opener(() => import('./reflection').then(({ openReflection }) => openReflection)),
    ...fetchedAll(legacy,
      '_openTimeTravel', '_openPersonSidePanel', '_openCommitSheet', '_openPreferenceAddModal',
      'loadInsight', 'loadInitiatives', 'loadConflicts', 'loadPreferences', '_renderCommitmentRing',
      '_renderMemPeople', '_renderMemDigest', '_renderMemPortrait', '_renderMemTopics', '_renderMemThreads', '_renderMemInline',
    ),
  });
  publish(fetchedAll(legacy, '__kxGraphLoad'));
}
