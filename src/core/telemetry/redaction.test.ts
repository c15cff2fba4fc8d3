/*
 * Pins what the redaction rules replace and what they must leave alone, first for single texts,
 * then for nested data.
 */
import { expect, test } from 'vitest';
import { redactDeep, redactText } from './redaction';

// The thirteen digits of a timestamp are no phone number, since more digits follow the eleventh,
// but they fit the card rule. `monkey` contains `key`, so that query goes; `page` matches nothing
// and stays.
test.each([
  ['打给 13812345678,13912345678', '打给 [phone],[phone]'],
  ['+8613812345678', '[phone]'],
  ['at 1766620800000', 'at [card]'],
  ['11010119900307123X li.lei@example.com', '[idcard] [email]'],
  ['file:///data/user/0/rec.m4a failed', '[file] failed'],
  ['C:\\Users\\Li\\rec.m4a', '[winpath]'],
  ['GET https://a.cn/x?monkey=1 ok', 'GET https://a.cn/x?[redacted] ok'],
  ['wss://a.cn/asr-stream?access=abc', 'wss://a.cn/asr-stream?[redacted]'],
  ['/api/v1/kestrix/agent/audio/r1?access=abc', '/api/v1/kestrix/agent/audio/r1?[redacted]'],
  ['https://a.cn/x?page=2', 'https://a.cn/x?page=2'],
])('telemetry stores %s as %s', (text, kept) => expect(redactText(text)).toBe(kept));

test('telemetry data keep their shape, but lose personal data, long lists and deep levels', () => {
  // `Phone` matches a dropped name in full, `phoneNumber` doesn't. The value of `e` lies at depth
  // 5, one beyond the limit.
  const kept = redactDeep({ Phone: 1, phoneNumber: 2, list: Array(60).fill('13812345678'), a: { b: { c: { d: { e: 1 } } } } });
  expect(kept).toEqual({ Phone: '[dropped]', phoneNumber: 2, list: Array(50).fill('[phone]'), a: { b: { c: { d: { e: '[deep]' } } } } });
});
