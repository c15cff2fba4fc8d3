import { defineConfig } from '@playwright/test';
import base from '../playwright.config';

// One bench at a time, so that they don't slow down each other.
export default defineConfig<{ fetchesAhead: boolean }>(base as object, {
  use: { fetchesAhead: true },
  testDir: '.',
  testMatch: '*.bench.ts',
  workers: 1,
  fullyParallel: false,
  timeout: 300_000,
  reporter: 'line',
});
