import { afterAll, beforeAll } from 'vitest';

/** Test files share one database and run in parallel. Files that call this run one after another. */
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
