import { defineConfig } from '@playwright/test';

export default defineConfig({
  testDir: '.',
  testMatch: '*.smoke.ts',
  timeout: 90_000,
  expect: { timeout: 20_000 },
  // As in the other page tests.
  retries: process.env.CI ? 1 : 0,
  reporter: 'line',
});
