// Runs all checks. `npm test -- NAME` runs one step, and passes files and flags on: `npm test -- pages e2e/detail.spec.ts`.
import { CONFIG_LOADER, ensureBrowser, ensurePackages, hasWebKit, runStep } from './tools.mjs';

const steps = {
  types: ['tsc'],
  lint: ['eslint', '.'],
  modules: ['vitest', 'run', ...CONFIG_LOADER],
  build: ['vite', 'build', '--logLevel', 'warn', ...CONFIG_LOADER],
  pages: ['playwright', 'test'],
  webkit: ['playwright', 'test', '--config', 'e2e/webkit/playwright.config.ts'],
};
/** Steps that need the built site. */
const ON_SITE = ['pages', 'webkit'];

const words = process.argv.slice(2);
const names = words.filter((word) => word in steps);
const rest = words.filter((word) => !(word in steps));
if (names.length === 0 && rest.length > 0) {
  console.error(`Name the step that ${rest.join(' ')} is for: ${Object.keys(steps).join(', ')}. As in: npm test -- modules src/results.test.ts`);
  process.exit(2);
}

ensurePackages();
ensureBrowser();

const wanted = (name) => names.length === 0 || names.includes(name) || (name === 'build' && ON_SITE.some((step) => names.includes(step)));
const run = (name, isAlone) => runStep(name, 'npx', [...steps[name], ...(names.includes(name) ? rest : [])], isAlone);

const [onSite, first] = [true, false].map((is) => Object.keys(steps).filter((name) => wanted(name) && ON_SITE.includes(name) === is));
const results = await Promise.all(first.map((name) => run(name, first.length === 1)));
if (results.every(Boolean)) {
  const canRun = (name) => name !== 'webkit' || hasWebKit();
  if (!onSite.every(canRun)) console.log('\n== webkit: skipped, for its driver isn\'t installed (.ci/run names the packages)');
  // One after the other: WebKit's sound stalls on a busy machine.
  for (const name of onSite.filter(canRun)) results.push(await run(name, true));
}
const failed = results.filter((ok) => !ok).length;
console.log(`\n${results.length - failed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);
