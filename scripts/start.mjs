/*
 * Installs packages if needed, then starts Vite's development server.
 */
import { CONFIG_LOADER, ensurePackages, mustRun } from './tools.mjs';

ensurePackages();
mustRun('npx', ['vite', ...CONFIG_LOADER, ...process.argv.slice(2)]);
