import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

const digest = (content: Buffer | string) => createHash('sha256').update(content).digest('base64');

/** Writes the service worker with the list of files that it caches, and the same list as JSON for pages without a worker. */
export function offlineWorker(): Plugin {
  return {
    name: 'offline-worker',
    apply: 'build',
    writeBundle: {
      // Runs last, because the digests need the final files.
      order: 'post',
      handler({ dir }, bundle) {
        // Files that only legacy surfaces need aren't cached.
        const isLegacy = (module: string) => /\/src\/(.+\/)?legacy(\.\w+|\/.+)$/.test(module) && !module.endsWith('/core/legacy/index.ts');
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
        const legacy = chunks.filter(
          ({ facadeModuleId, moduleIds }) => isLegacy(facadeModuleId ?? '') || (moduleIds.length > 0 && moduleIds.every(isLegacy)),
        );
        const stylesOf = (of: typeof chunks) => of.flatMap(({ viteMetadata }) => [...(viteMetadata?.importedCss ?? [])]);
        // Styles of legacy surfaces are cached if a visible screen shares them.
        const needed = new Set(stylesOf(chunks.filter((chunk) => !legacy.includes(chunk))));
        const leftOut = new Set([...legacy.map(({ fileName }) => fileName), ...stylesOf(legacy).filter((name) => !needed.has(name))]);
        const files = Object.keys(bundle)
          .filter((name) => !leftOut.has(name))
          .filter((name) => name === 'odalen/app/index.html' || name.startsWith('odalen/assets/'))
          .sort()
          .map((name) => [`/${name.replace(/index\.html$/, '')}`, `sha256-${digest(readFileSync(join(dir!, name)))}`]);
        const list = JSON.stringify(Object.fromEntries(files));
        writeFileSync(join(dir!, 'odalen/files.json'), JSON.stringify(files.map(([address]) => address)));
        const worker = readFileSync(join(import.meta.dirname, 'worker.js'), 'utf8');
        writeFileSync(join(dir!, 'odalen/sw.js'), `const BUILD = '${digest(list).slice(0, 12)}';\nconst FILES = ${list};\n\n${worker}`);
      },
    },
  };
}
