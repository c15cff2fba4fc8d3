// Everything that must hold before a change lands. `npm test -- NAME` runs only the steps with that name.
import { ensureBrowser, ensurePackages, runStep } from './tools.mjs';

ensurePackages();
ensureBrowser();

const steps = {
  types: ['npx', ['tsc']],
  lint: ['npx', ['eslint', '.']],
  modules: ['npx', ['vitest', 'run']],
  build: ['npx', ['vite', 'build', '--logLevel', 'warn']],
};
const only = process.argv.slice(2);
const wanted = (name) => only.length === 0 || only.includes(name);
const run = (name) => runStep(name, ...steps[name]);

const results = await Promise.all(Object.keys(steps).filter((name) => wanted(name) || (name === 'build' && wanted('pages'))).map(run));
// Whole pages run against the built site, alone: their timings matter.
if (wanted('pages') && results.every(Boolean)) {
  results.push(await runStep('pages', 'npx', ['playwright', 'test']));
}
const failed = results.filter((ok) => !ok).length;
console.log(`\n${results.length - failed} passed, ${failed} failed`);
process.exit(failed ? 1 : 0);
