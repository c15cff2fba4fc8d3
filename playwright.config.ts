import { availableParallelism } from 'node:os';
import { findBrowser } from './scripts/tools.mjs';
import { defineConfig } from '@playwright/test';

// Tests and their service mean the same day as the page does.
process.env.TZ = 'Asia/Shanghai';

// Whole pages: the built site beside a local service of its own for each worker, on a phone's screen.
export default defineConfig({
  testDir: 'e2e',
  fullyParallel: true,
  workers: availableParallelism(),
  // Generous: a busy machine is no failure.
  timeout: 60_000,
  expect: { timeout: 15_000, toPass: { intervals: [100] } },
  // A test that fails only once is printed as flaky: its cause is still a fault, of the page or of the test.
  retries: process.env.CI ? 1 : 0,
  reporter: process.env.CI ? 'line' : 'list',
  use: {
    viewport: { width: 390, height: 844 },
    // A quarter of the pixels: painting without a graphics card is what takes the time.
    deviceScaleFactor: 1,
    hasTouch: true,
    isMobile: true,
    // A new browser profile for each test would cost a fifth of the time. Storage, cookies and workers are cleared in between.
    reuseContext: true,
    contextOptions: { reducedMotion: 'reduce' },
    locale: 'zh-CN',
    timezoneId: process.env.TZ,
    permissions: ['microphone'],
    // A test that routes or counts requests wants to see all of them; those of the worker itself let it in.
    serviceWorkers: 'block',
    launchOptions: {
      executablePath: findBrowser(),
      args: [
        '--use-fake-ui-for-media-stream',
        '--use-fake-device-for-media-stream',
        '--autoplay-policy=no-user-gesture-required',
        '--disable-gpu',
        '--disable-background-networking',
        '--disable-component-update',
      ],
    },
  },
});
