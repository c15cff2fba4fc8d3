/*
 * Checks which consent the start asks for, given what storage holds, and which agreed version is
 * stored afterwards.
 */
import { beforeEach, expect, test } from 'vitest';
import { consentStep } from './consent';

beforeEach(() => localStorage.clear());

// Columns: case, stored items, expected step, version stored afterwards. The last row shows that
// versions compare by number: 1.10 is above 1.2, though it sorts lower as text.
test.each([
  ['a fresh install', {}, 'first-run', null],
  ['a version without agreement', { od_consent_v: '1.2' }, 'first-run', '1.2'],
  ['an agreement from before versions were recorded', { kestro_consent: '1' }, undefined, '1.2'],
  ['tokens without a recorded agreement', { kestro_refresh: 'token' }, undefined, '1.2'],
  ['an older agreement', { kestro_consent: '1', od_consent_v: '1.1' }, 'upgrade', '1.1'],
  ['a newer one', { kestro_consent: '1', od_consent_v: '1.10' }, undefined, '1.10'],
])('the consent that the start asks for: %s', (_, stored, step, version) => {
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  expect(consentStep()).toBe(step);
  expect(localStorage.getItem('od_consent_v')).toBe(version);
});
