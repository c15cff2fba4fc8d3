/*
 * Table-driven checks of the pure helpers that turn file names, shell messages and states into
 * what the user sees.
 */
import { expect, test } from 'vitest';
import { humanImportError, normalizeRecordId } from './shell-reports';
import { ERRORS, projectUserState, titleOf } from './task';

// Four digits pass, but the eight in REC_20260806 reach the limit of six in a row. "a1" has one
// letter of the two needed, and the last stem has 5 × 6 = 30 characters, over 24. Month 7 is
// August.
test.each([
  ['会议记录0612.m4a', '会议记录0612'],
  ['Interview with Ann.mp3', 'Interview with Ann'],
  ['REC_20260806.mp3', '导入的录音 · 今天 09:05'],
  ['a1.wav', '导入的录音 · 今天 09:05'],
  [`${'很长的名字'.repeat(6)}.wav`, '导入的录音 · 今天 09:05'],
])('%s is titled %s', (name, title) => expect(titleOf(name, new Date(2026, 7, 6, 9, 5))).toBe(title));

test.each([
  ['no_audio_track', 'ffprobe: no stream', ERRORS.noAudio],
  ['', 'No valid speech found', ERRORS.noSpeech],
  ['', 'panic at line 3', ERRORS.noContent],
  ['', '网络中断', '网络中断'],
  ['', 'null', ''],
])('the shell\'s failure "%s" "%s" reads %s', (category, message, text) => expect(humanImportError(category, message)).toBe(text));

test('an older shell\'s "null" isn’t a record id, and unknown states count as processing', () => {
  expect(['null', ' undefined ', null, ' r1 '].map(normalizeRecordId)).toEqual(['', '', '', 'r1']);
  expect(['staged', 'polishing', 'failed'].map((state) => projectUserState({ state }))).toEqual(['uploading', 'processing', 'failed']);
});
