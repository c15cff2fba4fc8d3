import { afterAll, beforeAll } from 'vitest';

/** Test files run side by side, and would find each other's recordings on the disk: those that call this take turns. */
export function takeTurnsOnDisk(): void {
  let end: () => void = () => undefined;
  const turn = () =>
    new Promise<void>((begin) => {
      void navigator.locks.request('recordings of a test', () => new Promise<void>((resolve) => {
        end = resolve;
        begin();
      }));
    });
  beforeAll(turn, 60_000);
  afterAll(() => end());
}
