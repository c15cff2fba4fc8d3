import { emit } from '../../core';

declare module '../../core/events' {
  interface AppEvents {
    /** The result of an update check is available. */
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
