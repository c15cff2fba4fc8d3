import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { defineConfig, type Plugin } from 'vite';
import { localService } from './local/vite-plugin';
import { legalPages } from './odalen/legal/vite-plugin';
import { offlineWorker } from './odalen/offline/vite-plugin';

/** Without its script the page only looks alive: it begins anew until the script comes. */
const AGAIN = 'onerror="setTimeout(() => location.reload(), 3000)"';

/**
 * The first paint waits for the script, which fills the screen from its caches, so that no empty frame flashes up; the
 * page itself ends that wait when the script is long in coming. The first screen's styles come with the page: a disabled
 * link is never fetched, and tells the bundle that they are there.
 */
const paintSoon: Plugin = {
  name: 'paint-soon',
  transformIndexHtml: {
    order: 'post',
    handler: (page, { bundle }) =>
      page
        // Comments and indentation are for who reads the source.
        .replace(/^ +((\/\/.*|<!--.*-->)\n)?/gm, '')
        .replaceAll('<script type="module"', `<script type="module" ${AGAIN} blocking="render"`)
        .replace(/<link rel="stylesheet"( [^>]*href="\/([^"]+)")>/g, (link, rest: string, file: string) => {
          const styles = bundle?.[file];
          return styles?.type === 'asset' ? `<style>${String(styles.source).trim()}</style>\n    <link rel="stylesheet" disabled${rest}>` : link;
        }),
  },
};

/** The page at the site's root only leads on: it is served as it stands, without any of the app. */
const rootPage: Plugin = {
  name: 'root-page',
  apply: 'build',
  generateBundle() {
    this.emitFile({ type: 'asset', fileName: 'index.html', source: readFileSync('index.html') });
  },
};

type ModuleInfo = (id: string) => { importedIds: readonly string[]; dynamicallyImportedIds: readonly string[] } | null;

const follows = new Set<string>();

/** Whether a module comes with `src/after-first-screen.ts`, which follows the first screen. */
function isLater(id: string, infoOf: ModuleInfo): boolean {
  const later = fileURLToPath(new URL('src/after-first-screen.ts', import.meta.url));
  const waiting = follows.size === 0 ? [later, ...(infoOf(later)?.dynamicallyImportedIds ?? [])] : [];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if (follows.has(next)) continue;
    follows.add(next);
    waiting.push(...(infoOf(next)?.importedIds ?? []));
  }
  return follows.has(id);
}

/** The feature that a module belongs to; what stands beneath the features has none. */
const featureOf = (id: string) => /\/src\/(?!core|net|shell)(\w+)\//.exec(id)?.[1];

export default defineConfig({
  appType: 'mpa',
  plugins: [localService(), legalPages(), rootPage, paintSoon, offlineWorker()],
  // What only the operator can say also stands in the app.
  envPrefix: ['VITE_', 'OPERATOR_'],
  // "localhost" stands for a page inside the shell, which talks to the production service.
  server: { host: '127.0.0.1', port: 5180, open: false },
  build: {
    // The README names them.
    target: ['chrome108', 'firefox121', 'safari16', 'ios16'],
    // The scripts that a screen needs besides its own have mostly come by then; to name them all would make the first screen's file longer.
    modulePreload: { polyfill: false, resolveDependencies: (_file, needed) => needed.filter((name) => name.endsWith('.css')) },
    assetsDir: 'odalen/assets',
    rolldownOptions: {
      // What of these folders only later parts use comes with those, though one index names it all. An index and the table of addresses themselves do nothing.
      treeshake: { moduleSideEffects: [{ test: /\/src\/(((core|net)\/(.+\/)?|imports\/)index|net\/endpoints)\.ts$/, sideEffects: false }] },
      // The first screen's part fetches from the one that follows it.
      checks: { ineffectiveDynamicImport: false },
      output: {
        // The first screen's file names the styles of every later one.
        assetFileNames: 'odalen/assets/[hash:6][extname]',
        codeSplitting: {
          // A folder imports from those before it alone.
          includeDependenciesRecursively: false,
          // What always comes together is one file: on a slow line, fifty small ones take seconds longer.
          groups: [
            { name: 'app', tags: ['$initial'], priority: 1 },
            {
              // Each feature is a file of its own, for one that fails while it loads takes everything in its file with it. Styles can't fail.
              name: (id, context) => (isLater(id, (module) => context.getModuleInfo(module)) ? ((!id.endsWith('.css') && featureOf(id)) || 'later') : null),
              debugName: 'later',
            },
            // What several screens of a feature share. The first screen's file names all that they fetch: fewer are shorter, too.
            { name: (id) => (/\/legacy\b/.test(id) ? null : `${featureOf(id) ?? 'core'}-screens`), debugName: 'screens', minShareCount: 2 },
          ],
        },
      },
      input: { app: 'odalen/app/index.html' },
    },
  },
});
