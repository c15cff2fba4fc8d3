/*
 * Pins down the edge cases of the release notes, the package size and the recognition of the old
 * app.
 */
import { expect, test } from 'vitest';
import { isOldApp, packageSize, points } from './release';

// 34 characters fit; 35 are cut to 33 plus "…". Pieces of one character and a sixth point are
// dropped.
test.each([
  ['v2.1.0（2026-05-01）：修复闪退；优化列表 — 更快', ['修复闪退', '优化列表']],
  ['1. 新增导出。支持离线。', ['1. 新增导出。', '支持离线。']],
  ['修复 Wi-Fi 断连；优化 Wi-Fi - 更稳；支持导出-更多格式', ['修复 Wi-Fi 断连', '优化 Wi-Fi', '支持导出']],
  ['- 只有短横\n·好\n· 两字', ['两字']],
  ['一'.repeat(34), ['一'.repeat(34)]],
  ['一'.repeat(35), [`${'一'.repeat(33)}…`]],
  ['甲甲;乙乙;丙丙;丁丁;戊戊;己己', ['甲甲', '乙乙', '丙丙', '丁丁', '戊戊']],
  [undefined, ['修复若干问题，提升稳定性']],
])('points of the release notes %s', (notes, expected) => expect(points(notes)).toEqual(expected));

// One byte below 1 MB still rounds to 1024 KB, and 100 bytes are raised to 1 KB.
test.each([
  [18_600_000, '17.7 MB'],
  [1_048_576, '1.0 MB'],
  [1_048_575, '1024 KB'],
  [100, '1 KB'],
  [0, ''],
  [-5, ''],
  [' 18.6 MB ', '18.6 MB'],
  [undefined, ''],
])('the shown size of a package of %s', (size, expected) => expect(packageSize(size)).toBe(expected));

// The code outranks the version text. "1.8" lacks a third number and isn't judged old.
test.each([
  [{ currentCode: 180, current: '9.9.9' }, true], [{ currentCode: 181, current: '1.0.0' }, false],
  [{ current: '1.8.0' }, true], [{ current: '1.8.1' }, false], [{ current: '1.8' }, false], [{ current: '0.9.12' }, true], [{}, false],
])('%o is the old app: %s', (info, expected) => expect(isOldApp(info)).toBe(expected));
