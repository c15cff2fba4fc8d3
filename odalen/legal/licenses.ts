import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '../..');
const read = (path: string) => readFileSync(join(root, path), 'utf8');

/** The notices that the packages in the app ask for in every copy. */
export function licenses(): string {
  const { dependencies } = JSON.parse(read('package.json')) as { dependencies: { [name: string]: string } };
  return Object.keys(dependencies)
    // Their lines are as long as a terminal is wide; a phone breaks them where it needs to.
    .map((name) => `## ${name}\n\n${read(`node_modules/${name}/LICENSE`).trim().replace(/(\S)\n *(?=\S)/g, '$1 ')}`)
    .join('\n\n');
}
