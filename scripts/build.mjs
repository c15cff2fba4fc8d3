/*
 * Installs packages if needed, then builds, passing arguments to Vite.
 */
import { ensurePackages, mustRun } from './tools.mjs';

ensurePackages();
mustRun('npx', ['vite', 'build', ...process.argv.slice(2)]);
