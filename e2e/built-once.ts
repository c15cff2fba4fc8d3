import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** A folder that the first worker to need it fills for all of them; each run of the tests begins without it. */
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
      await build(unfinished);
      renameSync(unfinished, folder);
    } finally {
      rmSync(unfinished, { recursive: true, force: true });
    }
  }
  return folder;
}
