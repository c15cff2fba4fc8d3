/*
 * Compares the metadata text that `withDate` produces with an exact string, so the order of keys
 * counts: an added date comes last, and a date that is already there stays.
 */
import { expect, test } from 'vitest';
import type { QueuedUpload } from './upload-store';
import { withDate } from './with-date';

const date = '"recorded_at":"2026-03-18T06:05:00.000Z"';
const before = '"recorded_at":"2026-03-15T06:05:00.000Z"';
const shell = '"client_session_id":"one","capture_engine":"native_android","capture_recovered":false,"segment_count":0';

// The text `"3"` is valid JSON, but setting a date on a parsed string throws in a module, so it
// comes back unchanged.
test.each([
  ['of the page', { metadata: '{"marks":[3]}' }, `{"marks":[3],${date}}`],
  ['of an earlier version', {}, `{${date}}`],
  ['of an earlier version, made by the shell', { id: 'one' }, `{${shell},${date}}`],
  ['of a killed app', { metadata: `{${before}}` }, `{${before}}`],
  ['with unreadable metadata', { metadata: '{"marks":[' }, '{"marks":['],
  ['with other metadata than expected', { metadata: '"3"' }, '"3"'],
])('a recording %s is sent with its date', (_, payload, metadata) => {
  // 14:05 at +08:00 is 06:05 UTC, the time in `date`.
  const item = { payload, createdAt: Date.parse('2026-03-18T14:05+08:00') } as QueuedUpload;
  expect(withDate(item).payload.metadata).toBe(metadata);
});
