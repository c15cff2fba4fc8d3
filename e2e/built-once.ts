import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** Builds into a folder that all workers share: the first one that needs it builds. Playwright removes it before each run. */
export async function builtOnce(folder: string, build: (folder: string) => Promise<unknown>): Promise<string> {
  mkdirSync(dirname(folder), { recursive: true });
  const unfinished = `${folder}.unfinished`;
  while (!existsSync(folder)) {
    try {
      mkdirSync(unfinished);
    } catch {
      await wait(50);
      continue;
    }
    try {
      // Another worker may have finished it since the loop's check.
      if (existsSync(folder)) continue;
      await build(unfinished);
      renameSync(unfinished, folder);
    } finally {
      rmSync(unfinished, { recursive: true, force: true });
    }
  }
  return folder;
}
