import { ensurePackages, mustRun } from './tools.mjs';

ensurePackages();
mustRun('npx', ['vite', ...process.argv.slice(2)]);
