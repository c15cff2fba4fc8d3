/*
 * Checks the helpers for export settings against tables of inputs and expected results. The
 * settings tests put raw text into `localStorage` first, so that parsing and fallback are covered
 * along with the choice of sections.
 */
import { expect, test } from 'vitest';
import { fileName, loadPrefs, sectionsFor, sizeText } from './prefs';

// Each replaced character gives its own underscore, so `../Q3/Q4` begins with three. In the last
// row the cut after 40 characters leaves the extension whole.
test.each([
  ['周会 2024.05', 'pdf', '周会_2024_05.pdf'],
  ['../Q3/Q4', 'md', '___Q3_Q4.md'],
  ['', 'md', 'record.md'],
  ['会'.repeat(50), 'srt', `${'会'.repeat(40)}.srt`],
] as const)('the export of "%s" as %s is named %s', (title, format, name) => expect(fileName(title, format)).toBe(name));

test.each([
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1_048_576, '1.0 MB'],
])('a file of %i bytes is shown as %s', (bytes, text) => expect(sizeText(bytes)).toBe(text));

// An unknown format discards all that was stored; an unknown subtitle language costs only itself.
// The last row keeps `srt`, and its `1` counts as a chosen section.
test.each([
  ['nothing', null, 'pdf', 'both', ['summary', 'todos', 'chapters']],
  ['no JSON', '{', 'pdf', 'both', ['summary', 'todos', 'chapters']],
  ['an unknown format', '{"format":"doc","sections":{}}', 'pdf', 'both', ['summary', 'todos', 'chapters']],
  ['an unknown language of subtitles', '{"format":"srt","subLang":"xx","sections":{"transcript":1}}', 'srt', 'both', ['transcript']],
])('export settings with %s stored', (_, stored, format, subLang, wanted) => {
  localStorage.clear();
  if (stored) localStorage.setItem('kx_export_prefs', stored);
  const prefs = loadPrefs();
  expect([prefs.format, prefs.subLang, sectionsFor({ id: 'a' }, prefs).wanted.map(({ id }) => id)]).toEqual([format, subLang, wanted]);
});

// `sectionsFor` adds the sections of a conversation to the same `prefs` object, so the second
// check makes sure that `sections` stayed as loaded.
test('a conversation has its own sections, which leave the choice for recordings alone', () => {
  localStorage.clear();
  const prefs = loadPrefs();
  expect(sectionsFor({ id: 'a', metadata: { source: 'listen' } }, prefs).wanted.map(({ id }) => id)).toEqual(['talk']);
  expect(prefs.sections).toMatchObject({ summary: true, transcript: false });
});
