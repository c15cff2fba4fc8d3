/*
 * Two tables pin down how a recorder state is derived: first from the user's request, the last
 * report and the number of unanswered polls, then from the shell's raw status and its list entry.
 * Both call pure functions, so the rows need no setup and no order.
 */
import { expect, test } from 'vitest';
import { reportedState, stateOf } from './recorder-state';

// Three unanswered polls outweigh even a matching report, while two still let the request stand,
// as in the first row.
test.each([
  ['no report since the tap: the request', { requested: 'paused', reported: null, unansweredPolls: 2 }, 'paused'],
  ['the recorder has obeyed', { requested: 'recording', reported: 'recording', unansweredPolls: 0 }, 'recording'],
  ['the recorder has paused unasked', { requested: 'recording', reported: 'paused', unansweredPolls: 0 }, 'paused'],
  ['the recorder has resumed unasked', { requested: 'paused', reported: 'recording', unansweredPolls: 0 }, 'recording'],
  ['the recorder has ended during a pause', { requested: 'paused', reported: 'ended', unansweredPolls: 1 }, 'ended'],
  ['no answer for a while', { requested: 'recording', reported: 'recording', unansweredPolls: 3 }, 'unknown'],
  ['no answer to the tap', { requested: 'paused', reported: null, unansweredPolls: 3 }, 'unknown'],
] as const)('%s', (_, known, state) => expect(stateOf(known)).toBe(state));

// The listed state counts only where `paused` is missing: `{ recording: true }` listed as
// `paused_storage` gives `paused`, yet an explicit false for both fields gives `ended` although
// the list says `recording`.
test.each([
  [{ recording: true, paused: false }, undefined, 'recording'],
  [{ recording: false, paused: true }, undefined, 'paused'],
  [{ recording: false, paused: false }, 'recording', 'ended'],
  [{ recording: true }, undefined, 'recording'],
  [{ recording: false }, undefined, null],
  [{ recording: true }, 'paused_storage', 'paused'],
  [{ recording: false }, 'paused', 'paused'],
  [{ recording: false }, 'interrupted', 'ended'],
  [{}, 'recording', 'recording'],
] as const)('the shell reports %o and lists it as %s: %s', (status, listed, state) => expect(reportedState(status, listed)).toBe(state));
