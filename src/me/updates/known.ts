import { emit } from '../../core';

declare module '../../core/events' {
  interface AppEvents {
    /** Whether there is a newer version has become known. */
    'update-known': void;
  }
}

let known = false;

export const isUpdateKnown = () => known;

export function noteUpdate(exists: boolean): void {
  if (exists === known) return;
  known = exists;
  emit('update-known');
}
