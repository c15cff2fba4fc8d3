import { findBrowser } from './scripts/tools.mjs';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';

// Modules are tested in the browser that they run in.
export default defineConfig({
  test: {
    include: ['src/**/*.test.ts'],
    setupFiles: ['vitest.setup.ts'],
    fileParallelism: true,
    testTimeout: 60_000,
    silent: 'passed-only',
    expect: { poll: { timeout: 15_000 } },
    browser: {
      enabled: true,
      headless: true,
      screenshotFailures: false,
      viewport: { width: 390, height: 844 },
      provider: playwright({
        launchOptions: {
          executablePath: findBrowser(),
          args: ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream', '--autoplay-policy=no-user-gesture-required'],
        },
      }),
      instances: [{ browser: 'chromium' }],
    },
  },
});
