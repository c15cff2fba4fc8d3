import { define } from '../core';
import { fetched } from '../core/older';
import { loadMemory } from './load';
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
  }
}

export function installMemory(): void {
  define({
    loadMemory,
    _openPersonDrill: (name) => void import('./person-sheet').then(({ openPersonSheet }) => openPersonSheet(name)),
    _openTopicDrill: (name) => void import('./topic-sheet').then(({ openTopicSheet }) => openTopicSheet(name)),
    _promptMerge: (name) => void import('./merge').then(({ askAliases }) => askAliases(name)),
    _openPatternDrill: (pattern) => void import('./evidence').then(({ openEvidence }) => openEvidence(pattern)),
    _openReflectionDrawer: (seed) => void import('./reflection').then(({ openReflection }) => openReflection(seed)),
    _openTimeTravel: fetched(() => import('./older/time-travel').then(({ openTimeTravel }) => openTimeTravel)),
  });
}
