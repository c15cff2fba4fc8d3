/*
 * Builds the site, then runs Playwright with the benchmark configuration, passing on arguments; a
 * failed command ends the script.
 */
import { CONFIG_LOADER, ensureBrowser, ensurePackages, mustRun } from './tools.mjs';

ensurePackages();
ensureBrowser();
mustRun('npx', ['vite', 'build', '--logLevel', 'warn', ...CONFIG_LOADER]);
mustRun('npx', ['playwright', 'test', '--config', 'bench/playwright.config.ts', ...process.argv.slice(2)]);
