import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { defineConfig, type Plugin } from 'vite';
import { localService } from './local/vite-plugin';
import { legalPages } from './odalen/legal/vite-plugin';
import { offlineWorker } from './odalen/offline/vite-plugin';

/**
 * Reloads the page when its script fails to load: without it, nothing works. From the second time on, it waits for 10 to 30 s:
 * all open pages together would keep an overloaded server down.
 */
const AGAIN = `onerror="setTimeout(() => location.reload(), performance.getEntriesByType('navigation')[0]?.type == 'reload' ? 1e4 + Math.random() * 2e4 : 3000)"`;

/**
 * Delays the first paint until the script has shown cached data, so that no empty frame flashes up; `index.html` limits the
 * delay. Inlines the first screen's styles. The disabled link tells the bundle that they are loaded.
 */
const paintSoon: Plugin = {
  name: 'paint-soon',
  transformIndexHtml: {
    order: 'post',
    handler: (page, { bundle }) =>
      page
        // Removes comments and indentation.
        .replace(/^ +((\/\/.*|<!--.*-->)\n)?/gm, '')
        .replaceAll('<script type="module"', `<script type="module" ${AGAIN} blocking="render"`)
        .replace(/<link rel="stylesheet"( [^>]*href="\/([^"]+)")>/g, (link, rest: string, file: string) => {
          const styles = bundle?.[file];
          return styles?.type === 'asset'
            ? `<style>${String(styles.source).trim()}</style>\n    <link rel="stylesheet" disabled${rest}>`
            : link;
        }),
  },
};

/** Copies the page at the site's root, which only redirects to the app. */
const rootPage: Plugin = {
  name: 'root-page',
  apply: 'build',
  generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'index.html', source: readFileSync('index.html') });
  },
};

type ModuleInfo = (id: string) => { importedIds: readonly string[]; dynamicallyImportedIds: readonly string[] } | null;

/** The modules that `src/after-first-screen.ts` imports, with everything that they import. */
function modulesAfterFirstScreen(infoOf: ModuleInfo): Set<string> {
  const start = fileURLToPath(new URL('src/after-first-screen.ts', import.meta.url));
  const all = new Set([start, ...(infoOf(start)?.dynamicallyImportedIds ?? [])]);
  // The loop also reaches modules that it adds.
  for (const id of all) infoOf(id)?.importedIds.forEach((next) => all.add(next));
  return all;
}

let later: Set<string> | undefined;

/** The feature folder of a module; none for `core`, `net` and `shell`. */
const featureOf = (id: string) => /\/src\/(?!core|net|shell)(\w+)\//.exec(id)?.[1];

export default defineConfig({
  appType: 'mpa',
  plugins: [localService(), legalPages(), rootPage, paintSoon, offlineWorker()],
  // The app uses some of the operator's settings too.
  envPrefix: ['VITE_', 'OPERATOR_'],
  // Not "localhost", which the app takes for a page inside the shell.
  server: { host: '127.0.0.1', port: 5180, open: false },
  build: {
    // Listed in the README.
    target: ['chrome108', 'firefox121', 'safari16', 'ios16'],
    // Preloads only styles. A list of scripts for each import would make the first bundle larger.
    modulePreload: { polyfill: false, resolveDependencies: (_file, needed) => needed.filter((name) => name.endsWith('.css')) },
    assetsDir: 'odalen/assets',
    rolldownOptions: {
      // Indexes have no side effects, so that their unused exports don't get into the first bundle.
      treeshake: { moduleSideEffects: [{ test: /\/src\/(.+\/index|net\/endpoints)\.ts$/, sideEffects: false }] },
      // The value of a constant takes less room than its export from the first bundle.
      optimization: { inlineConst: true },
      // Modules of a later bundle may be imported both ways.
      checks: { ineffectiveDynamicImport: false },
      output: {
        // Short names, because the first bundle lists all later ones and their styles.
        assetFileNames: 'odalen/assets/[hash:6][extname]',
        chunkFileNames: 'odalen/assets/[name]-[hash:7].js',
        codeSplitting: {
          // Each folder's modules stay in their own bundle.
          includeDependenciesRecursively: false,
          // Modules that are needed together form one file: on a slow line, fifty small ones take seconds longer.
          groups: [
            { name: 'app', tags: ['$initial'], priority: 1 },
            {
              // One file per feature, because a module that throws while loading breaks its whole file.
              name(id, context) {
                later ??= modulesAfterFirstScreen((module) => context.getModuleInfo(module));
                return later.has(id) ? (!id.endsWith('.css') && featureOf(id)) || 'later' : null;
              },
              debugName: 'later',
            },
            // Modules shared by several screens of a feature.
            { name: (id) => (/\/legacy\b/.test(id) ? null : `${featureOf(id) ?? 'core'}-screens`), debugName: 'screens', minShareCount: 2 },
          ],
        },
      },
      input: { app: 'odalen/app/index.html' },
    },
  },
});
