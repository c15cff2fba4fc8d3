/*
 * Checks the detection of systems with shortened user agents, including one that fits two systems
 * and one that fits none.
 */
import { expect, test } from 'vitest';
import { systems } from './install-centre';

test.each([
  ['Linux; Android 12; HUAWEI P50', 'android harmony'],
  ['Phone; HarmonyOS 4; Android 12', 'harmony'],
  ['iPhone; CPU iPhone OS 17', 'ios'],
  ['X11; Linux x86_64', ''],
])('installation packages for %s', (agent, names) => {
  expect(Object.entries(systems(agent)).filter(([, fits]) => fits).map(([name]) => name).join(' ')).toBe(names);
});
