import { findBrowser } from './scripts/tools.mjs';
import { defineConfig } from '@playwright/test';

// Whole pages: the built site beside a local service of its own for each worker, on a phone's screen.
export default defineConfig({
  testDir: 'e2e',
  fullyParallel: true,
  workers: 6,
  // Generous: a busy machine is no failure.
  timeout: 60_000,
  expect: { timeout: 15_000 },
  reporter: process.env.CI ? 'line' : 'list',
  use: {
    viewport: { width: 390, height: 844 },
    deviceScaleFactor: 2,
    hasTouch: true,
    isMobile: true,
    locale: 'zh-CN',
    timezoneId: 'Asia/Shanghai',
    permissions: ['microphone'],
    launchOptions: {
      executablePath: findBrowser(),
      args: [
        '--use-fake-ui-for-media-stream',
        '--use-fake-device-for-media-stream',
        '--autoplay-policy=no-user-gesture-required',
        '--disable-background-networking',
        '--disable-component-update',
      ],
    },
  },
});
