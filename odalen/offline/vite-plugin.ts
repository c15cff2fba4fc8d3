import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

const digest = (content: Buffer | string) => createHash('sha256').update(content).digest('base64');

/** Writes the service worker beside the built app, with the list of the files that it holds; a page without one reads that list itself. */
export function offlineWorker(): Plugin {
  return {
    name: 'offline-worker',
    apply: 'build',
    writeBundle: {
      // The files are as they will be served.
      order: 'post',
      handler({ dir }, bundle) {
        // Nobody keeps what only legacy surfaces need: their own files, and what these share with each other alone.
        const isLegacy = (module: string) => /\/src\/(.+\/)?legacy(\.\w+|\/.+)$/.test(module) && !module.endsWith('/core/legacy/index.ts');
        const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
        const legacy = chunks.filter(({ facadeModuleId, moduleIds }) => isLegacy(facadeModuleId ?? '') || (moduleIds.length > 0 && moduleIds.every(isLegacy)));
        const stylesOf = (of: typeof chunks) => of.flatMap(({ viteMetadata }) => [...(viteMetadata?.importedCss ?? [])]);
        // Styles may serve a visible screen as well.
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
