import { expect } from '@playwright/test';

/** Prints a figure beside its limit, and fails when it is over. */
export function report(name: string, value: number, limit: number, unit = ''): void {
  console.log(`\n${value <= limit ? '✓' : '✘'} ${name}: ${value.toFixed(2)}${unit} (at most ${limit}${unit})`);
  expect.soft(value, name).toBeLessThanOrEqual(limit);
}

export function median(values: number[]): number {
  return values.sort((one, other) => one - other)[Math.floor(values.length / 2)]!;
}

/** The fastest run is the page's own cost: other programs can only add time. */
export const fastest = (times: number[]): number => Math.min(...times);
