/*
 * Checks that the AI mark is added once, and stands alone for missing text.
 */
import { expect, test } from 'vitest';
import { tagText } from './ai-mark';

const SUFFIX = '\n\n—— 本内容由 AI 生成，仅供参考';

test.each([
  ['草稿', `草稿${SUFFIX}`],
  [`草稿${SUFFIX}`, `草稿${SUFFIX}`],
  [null, SUFFIX],
])('copied text says once that a model wrote it: %j', (text, tagged) => expect(tagText(text)).toBe(tagged));
