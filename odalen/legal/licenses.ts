import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '../..');
const read = (path: string) => readFileSync(join(root, path), 'utf8');

/** License texts of the packages in the app. */
export function licenses(): string {
  const { dependencies } = JSON.parse(read('package.json')) as { dependencies: { [name: string]: string } };
  return Object.keys(dependencies)
    // Joins lines that were broken for terminals.
    .map((name) => `## ${name}\n\n${read(`node_modules/${name}/LICENSE`).trim().replace(/(\S)\n *(?=\S)/g, '$1 ')}`)
    .join('\n\n');
}
