import type { Page } from '@playwright/test';

/**
 * The properties that endless animations change. Only with `opacity` and `transform` does the browser move finished layers; all
 * others are drawn anew 60 times a second, which drains the battery.
 */
export function animated(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const endless = document.getAnimations().filter(({ effect }) => effect?.getTiming().iterations === Infinity);
    const frames = endless.flatMap(({ effect }) => (effect as KeyframeEffect).getKeyframes());
    const details = ['offset', 'computedOffset', 'easing', 'composite'];
    return [...new Set(frames.flatMap(Object.keys))].filter((name) => !details.includes(name)).sort();
  });
}
