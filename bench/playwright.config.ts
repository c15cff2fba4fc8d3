import { defineConfig } from '@playwright/test';
import base from '../playwright.config';

// One measurement at a time: they compare figures taken within one run.
export default defineConfig<{ fetchesAhead: boolean }>(base as object, { use: { fetchesAhead: true }, testDir: '.', testMatch: '*.bench.ts', workers: 1, fullyParallel: false, timeout: 300_000, reporter: 'line' });
