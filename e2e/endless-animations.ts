import type { Page } from '@playwright/test';

/**
 * The names of endless animations. Each wakes the phone 60 times a second, even one in steps. On a screen that stays open for
 * long, this drains the battery.
 */
export const endlessAnimations = (page: Page): Promise<string[]> =>
  page.evaluate(() => document.getAnimations()
    .filter(({ effect, playState }) => playState === 'running' && effect?.getTiming().iterations === Infinity)
    .map((animation) => (animation as CSSAnimation).animationName));
