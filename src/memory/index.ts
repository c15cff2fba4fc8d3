import { define } from '../core';
import { loadMemory } from './load';

declare module '../core/app' {
  interface AppOperations {
    /** Everything about one person, in a sheet. */
    _openPersonDrill(name: string): void;
    /** Asks under which other names a person appears. */
    _promptMerge(name: string): void;
  }
}

export function installMemory(): void {
  define({
    loadMemory,
    _openPersonDrill: (name) => void import('./person-sheet').then(({ openPersonSheet }) => openPersonSheet(name)),
    _promptMerge: (name) => void import('./merge').then(({ askAliases }) => askAliases(name)),
  });
}
