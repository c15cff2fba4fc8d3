import { describe, expect, test, vi } from 'vitest';
import type { Recording } from '../core';
import type { ImportTaskView } from '../imports';
import type { QueuedUploadSummary, PendingRow } from '../pipeline';
import { conditionOf, factsOf, sourceOf } from './record-facts';
import { matches } from '../core/records/matches';
import { wellFormed } from '../core/records/well-formed';
import { snippetOf } from './snippet';
import { sectionsOf } from './sections';
import { importRow, uploadRow, pendingRow, recoverRow, type TaskRow } from './task-rows';

test.each<[string, Partial<Recording>, string]>([
  ['a failed summary that exists all the same', { summary: '有', metadata: { summary_failed: true } }, 'done'],
  ['a failed summary', { summary: ' ', metadata: { summary_failed: true } }, 'failed'],
  ['a failed transcription with a preview', { transcript_preview: '有', metadata: { asr_failed: true } }, 'done'],
  ['failure over work', { enrichment_status: 'failed', metadata: { asr_pending: true } }, 'failed'],
  ['nobody spoke', { metadata: { asr_failed: true, asr_failure_reason: 'no_valid_audio' } }, 'silent'],
  [
    'no speech, although there is a transcript',
    { enrichment_status: 'failed', transcript: '有', metadata: { asr_failure_reason: 'no_valid_audio' } },
    'failed',
  ],
  ['still transcribing', { metadata: { asr_pending: true } }, 'processing'],
])('condition: %s', (_, record, condition) => expect(conditionOf({ id: 'r', ...record })).toBe(condition));

test('the facts of a row: date, length and people', () => {
  const created_at = new Date(2020, 2, 7, 9, 5).getTime();
  const record = wellFormed({ id: 'r', created_at, duration_sec: 1450, people: ['甲', '', '乙'] });
  expect(factsOf(record)).toEqual({ when: '2020年3月7日 09:05', length: '24:10', people: '2 人' });
  const fromCard = { ...record, people: [], metadata: { source: 'import', import_source_kind: 'pen' } };
  expect([sourceOf(fromCard), factsOf(fromCard).when]).toEqual(['card', '2020年3月7日 09:05 同步']);
});

test.each([
  ['on the day of the recording', '2020-03-07T14:05', ' · 录于 14:05'],
  ['days later', '2020-03-04T14:05', ' · 录于 3月4日'],
  ['within the hour', '2020-03-07T17:31', ''],
  ['with a clock that was ahead', '2020-03-08T14:05', ''],
  ['with a clock that began anew', '1970-01-01T09:00', ''],
  ['with an unreadable date', '?', ''],
])('a recording that arrived at half past six, %s', (_, recorded_at, addition) => {
  const record = { id: 'r', created_at: '2020-03-07T18:30', metadata: { recorded_at } };
  expect(factsOf(record).when).toBe(`2020年3月7日 18:30${addition}`);
});

test('sections by calendar day, with local work first and replaced by its record', () => {
  const now = new Date(2026, 0, 20, 12);
  const at = (day: number, hour = 0) => new Date(2026, 0, day, hour).getTime();
  const times = {
    tomorrow: at(21),
    midnight: at(20),
    yesterday: at(19),
    sixDaysAgo: at(14),
    sevenDaysAgo: at(13, 23),
    undated: undefined,
    odd: {} as number,
  };
  const records = Object.entries(times).map(([id, created_at]) => ({ id, created_at }));
  const task = (key: string, replacedBy?: string) => ({ key, replacedBy }) as TaskRow;
  const sections = sectionsOf(records, [task('new'), task('listed', 'midnight')], now);
  expect(sections.map(({ name, entries }) => [name, ...entries.map(({ record, task }) => record?.id ?? task?.key)].join(' '))).toEqual([
    '今天 tomorrow new midnight',
    '昨天 yesterday',
    '本周 sixDaysAgo',
    '更早 sevenDaysAgo undated odd',
  ]);
});

describe('local work', () => {
  const texts = ({ title, sub, primary, secondary }: TaskRow) => [title, sub, primary?.label, secondary?.label];
  const now = new Date(2026, 0, 20, 12).getTime();

  test.each([
    ['finalizing again', { state: 'finalizing', finalizeAttempts: 1 }, ['录音 · 11:00', '01:05 · 整理中', '导出原音', undefined]],
    ['stuck for an hour', { state: 'interrupted' }, ['录音 · 11:00', '没能整理成功 · 原音仍在本机', '重试', '导出原音']],
    [
      'silent',
      { title: '晨会', finalizeAttempts: 1, lastFinalizeError: 'no_complete_segments' },
      ['晨会', '没有听到说话 · 原音仍在本机', '重试', '导出原音'],
    ],
    [
      'finished but silent',
      { state: 'ready', qualityMetricsAvailable: true, isSilent: true },
      ['录音 · 11:00', '没有听到说话 · 原音仍在本机', '重试', '导出原音'],
    ],
    [
      'finished but too short',
      { state: 'ready', startedAt: now, durationSec: 0.5 },
      ['录音 · 12:00', '录音太短 · 原音仍在本机', '重试', '导出原音'],
    ],
    [
      'too long for the service',
      { state: 'ready', durationSec: 20_000 },
      ['录音 · 11:00', '录音超过单条上限 · 原音仍在本机', '导出原音', undefined],
    ],
  ] as const)('native recording, %s', (_, session, expected) => {
    expect(texts(recoverRow({ id: 'n', startedAt: now - 3_600_000, durationSec: 65, ...session }, now))).toEqual(expected);
  });

  test('a native recording of which there is no file can be deleted where the shell does that', () => {
    const broken = { id: 'n', state: 'interrupted', finalizeAttempts: 3 } as const;
    const secondOf = (path?: string, canDelete = true) => recoverRow({ ...broken, path }, now, canDelete).secondary?.label;
    expect([secondOf(), secondOf('/n.wav'), secondOf(undefined, false)]).toEqual(['删除本机录音', '导出原音', '导出原音']);
  });

  const refusal = 'HTTP 413 — {"error":{"message":"这段录音实在是太长了不能处理"}}';
  test.each([
    ['waiting', {}, true, ['本机录音', '等待上传 · 将自动重试', '管理', undefined]],
    ['without a network', {}, false, ['本机录音', '等待网络 · 原音仍在本机', '管理', undefined]],
    ['on a full disk', { kept: { lengthSec: 99, savedSec: 65 } }, true, ['本机录音', '等待上传 · 01:05 之后还没存到本机 · 请勿关闭应用', '重试', '导出原音']],
    ['failed', { failed: true, lastError: 'Failed to fetch' }, true, ['本机录音', '上传失败 · 原音仍在本机', '重试', '删除本机录音']],
    ['refused for good', { failed: true, terminal: true, lastError: refusal }, true, ['本机录音', '这段录音实在是太长了不… · 原音仍在本机', '导出原音', '删除本机录音']],
  ])('upload, %s', (_, item, online, expected) => {
    expect(
      texts(
        uploadRow(
          {
            id: 1,
            title: '',
            lastError: '',
            failed: false,
            terminal: false,
            kept: { lengthSec: 99, savedSec: 99 },
            ...item,
          } as QueuedUploadSummary,
          online,
        ),
      ),
    ).toEqual(expected);
  });

  test.each<[string, Partial<ImportTaskView>, unknown[]]>([
    ['uploading', { state: 'uploading', userState: 'uploading', pct: 37.4 }, ['a.mp3', '上传中 37% · 来源文件不会被修改', undefined, undefined]],
    ['failed', { userState: 'failed' }, ['a.mp3', '导入未完成 · 来源文件不会被修改', '重试', '移除']],
    ['unusable', { userState: 'failed', err: '没有音轨', retryable: false }, ['a.mp3', '没有音轨 · 来源文件不会被修改', '重新选择', '移除']],
    ['retried automatically', { userState: 'failed', isPlanned: true }, ['a.mp3', '等待上传 · 将自动重试 · 来源文件不会被修改', '重试', undefined]],
    ['failed from the card', { userState: 'failed', sourceKind: 'pen' }, ['未能整理', '导入未完成', '重试', '移除']],
    [
      'one of several from the card',
      { userState: 'failed', sourceKind: 'pen', createdAt: new Date(now).setHours(9, 5) },
      ['未能整理', '今天 09:05 · 导入未完成', '重试', '移除'],
    ],
    ['unusable from the card', { userState: 'failed', sourceKind: 'pen', retryable: false }, ['未能整理', '导入未完成', '移除', undefined]],
  ])('import, %s', (_, task, expected) => {
    vi.setSystemTime(now);
    expect(texts(importRow({ tid: 't', name: 'a.mp3', pct: 0, err: '', retryable: true, recId: 'r', ...task } as ImportTaskView))).toEqual(
      expected,
    );
    vi.useRealTimers();
  });

  test('an import whose upload the shell reports as failed is left out once its record is listed; other failures stay', () => {
    const states = ['upload_failed', 'transcribe_failed', 'summary_failed'];
    const tasks = states.map((state) => importRow({ tid: state, name: '', state, userState: 'failed', recId: 'r' } as ImportTaskView));
    const shown = (records: Recording[]) =>
      sectionsOf(records, tasks).flatMap(({ entries }) => entries.flatMap(({ task }) => task?.key ?? []));
    expect(shown([])).toEqual(states.map((state) => `import:${state}`));
    expect(shown([{ id: 'r' }])).toEqual(['import:transcribe_failed', 'import:summary_failed']);
  });

  test.each<[string, Partial<PendingRow>, unknown[]]>([
    ['named by its native recording', { sub: '转写中' }, ['晨会', '转写中', '查看', undefined]],
    [
      'with a draft',
      { titleRaw: '周会', title: '周会', sub: '整理中', draftReady: true, draftCount: 3 },
      ['周会', '整理中 · 初稿已可读 3 条', '看初稿', undefined],
    ],
    ['still uploading', { titleRaw: '周会', title: '周会', sub: '上传中', local: true }, ['周会', '上传中', undefined, undefined]],
  ])('awaited minutes, %s', (_, row, expected) => {
    expect(texts(pendingRow({ recId: 'r', title: '录音', titleRaw: '', ...row } as PendingRow, '晨会'))).toEqual(expected);
  });
});

describe('search', () => {
  const filler = '一二三四五六七八九十';
  test.each([
    ['near the beginning', `${filler}发布`, `${filler}发布…`],
    ['further on', `${filler}${filler}发布${filler.repeat(3)}`, `…九十${filler}发布${filler.repeat(2)}一二三四五六…`],
    ['nowhere', filler.repeat(5), `${filler.repeat(4)}…`],
  ])('snippet with the match %s', (_, summary, expected) => expect(snippetOf({ id: 'r', summary }, '发布')).toBe(expected));

  test.each<[Partial<Recording>, boolean]>([
    [{ title: 'Weekly' }, true],
    [{ tags: ['a', 'week'] }, true],
    [{ people: ['Weekes'] }, true],
    [{ metadata: { people: ['Weekes'] } }, true],
    [{ metadata: { user_note: 'week' } }, false],
  ])('on the device: %o', (record, expected) => expect(matches({ id: 'r', ...record }, 'wEEk')).toBe(expected));
});
