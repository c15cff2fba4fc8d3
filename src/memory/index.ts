import type { PersonStat, TopicStat } from '../assistant';
import { define, opener, publish } from '../core';
import { fetchedAll } from '../core/legacy';
import type { Commitment, Group } from './commitments';
import { loadMemory } from './load';
import type { Digest, Portrait, Thread } from './legacy/cards-data';
import type { Pattern } from './pattern';

declare module '../core/app' {
  interface AppOperations {
    /** Shows the details of a person in a sheet. */
    _openPersonDrill(name: string): void;
    /** Shows the details of a topic in the same sheet. */
    _openTopicDrill(name: string): void;
    /** Asks for other names of a person, to merge them. */
    _promptMerge(name: string): void;
    /** Shows the recordings on which a pattern is based. */
    _openPatternDrill(pattern: Pattern): void;
    /** Opens a short written conversation about a pattern. */
    _openReflectionDrawer(seed: Pick<Pattern, 'kind' | 'text'>): void;
    /** Shows the last year with a person. */
    _openTimeTravel(person: string, topic?: string): Promise<void>;
    /** Shows the actions for a person. */
    _openPersonSidePanel(person: PersonStat): Promise<void>;
    /** Each updates one memory card, if the cards are displayed. */
    _renderMemPeople(data: { people?: PersonStat[] } | null): Promise<void>;
    _renderMemDigest(digest: Digest | null): Promise<void>;
    _renderMemPortrait(portrait: Portrait | null): Promise<void>;
    _renderMemTopics(data: { topics?: TopicStat[] } | null): Promise<void>;
    _renderMemThreads(data: { threads?: Thread[] } | null, digest?: Digest | null): Promise<void>;
    /** Reloads projects and last days, if they are displayed. */
    _renderMemInline(): Promise<void>;
    /** Each reloads its screen, if that is displayed. */
    loadInsight(): Promise<void>;
    loadInitiatives(): Promise<void>;
    loadConflicts(): Promise<void>;
    loadPreferences(): Promise<void>;
    _renderCommitmentRing(): Promise<void>;
    /** Shows the actions for a commitment. */
    _openCommitSheet(commitment: Commitment, group: Group): Promise<void>;
    /** Opens the form for a new preference. */
    _openPreferenceAddModal(): Promise<void>;
  }
}

declare global {
  interface Window {
    /** Reloads the network of people, if it is displayed. */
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
