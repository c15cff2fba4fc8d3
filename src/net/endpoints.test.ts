/*
 * Compares built addresses with their expected text, including encoding, omitted filters and the
 * refusal of paths that would climb out of their folder.
 */
import { expect, test } from 'vitest';
import { API } from './endpoints';

test.each([
  [API.record('a/b?c'), 'records/a%2Fb%3Fc'],
  [API.artifactRead('weekly/周报 1.md'), 'agent/artifacts/weekly/%E5%91%A8%E6%8A%A5%201.md'],
  [API.wsArtifacts('all'), 'workspace/artifacts'],
  [API.prefList('all'), 'preferences'],
  [API.prefList('tone', true), 'preferences?kind=tone&include_muted=1'],
  [API.aggInsight(7, true), 'aggregates/personal-insight?window_days=7&force=1'],
  [API.timeTravel('李'), 'aggregates/time-travel?person=%E6%9D%8E&window_days=365'],
])('%s', (address, expected) => expect(address).toBe(`/api/v1/kestrix/${expected}`));

test('ids and document paths can’t lead to another address', () => {
  expect(() => API.record('..')).toThrow();
  // The first path is stopped by its '..' pieces, the other two by an empty piece: splitting ''
  // gives one empty string.
  for (const path of ['notes/../../../records', 'notes//a.md', '']) expect(() => API.artifactRead(path)).toThrow();
});
