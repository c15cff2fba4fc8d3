/*
 * Builds the data of a finished meeting for tests, with a transcript of any length. Segments,
 * transcript and duration follow the number of sentences, while summary, decisions, talk times and
 * mind map are fixed.
 */
import type { Recording, TranscriptSegment } from '../src/core/records/recording';

const SENTENCES = [
  '我们先看一下新版本的进度，首页已经完成，剩下的是离线上传。',
  '弱网下会重复提交，测试那边已经能稳定复现了。',
  '这个问题我建议先修，不然发布以后用户会看到两条一样的录音。',
  '好，',
  '那发布日期推到下周一，周三之前把离线上传做完，周四再回归一轮，大家觉得可以吗？',
  '可以。预算这边还剩 12%，够我们再租一个月的测试机。',
];

/** A finished meeting as the service returns it, with as many sentences as wanted. */
export function meeting(sentences: number, more: Partial<Recording> = {}): Partial<Recording> {
  // Speakers change every five sentences and return after three: index 4 gives 1, index 5 gives 2
  // and index 15 gives 1 again. Sentences start 2.4 seconds apart and last 2.2, so they never
  // overlap.
  const segments: TranscriptSegment[] = Array.from({ length: sentences }, (_, index) => ({
    speaker: `说话人${(Math.floor(index / 5) % 3) + 1}`,
    text: SENTENCES[index % SENTENCES.length]!,
    start_sec: index * 2.4,
    end_sec: index * 2.4 + 2.2,
  }));
  // `more` comes last and replaces whole fields: passing `metadata` drops the mind map unless it
  // is passed too.
  return {
    title: '新版本进度与发布安排',
    duration_sec: sentences * 2.4,
    transcript: segments.map(({ text }) => text).join('\n'),
    segments,
    summary: '会议确认了新版本的进度：首页已经完成，离线上传还差最后一步。测试发现弱网下会重复提交，需要先修好再发布。\n发布日期由本周五推到下周一，预算还剩 12%，足够再租一个月的测试机。',
    decisions: ['发布日期推到下周一', '先修弱网重复提交，再合入离线上传', '测试机续租一个月'],
    todos: [{ title: '周三之前完成离线上传', owner: '小林', due: '2026-03-18' }, { title: '把用户反馈整理成表格，发给所有参会人' }, { title: '回归弱网场景', owner: '阿杰' }],
    topics: ['版本进度', '发布安排'],
    people: ['小林', '阿杰'],
    metadata: {
      template: 'meeting',
      summary_source: 'asr',
      diarization: { source: 'local', speakers: 3, talk_time: { 说话人1: 420, 说话人2: 300, 说话人3: 180 } },
      mindmap: {
        root: {
          label: '新版本进度与发布安排',
          children: [
            { label: '关键决策', children: [{ label: '发布日期推到下周一' }, { label: '先修弱网重复提交，再合入离线上传' }] },
            { label: '待办', children: [{ label: '周三之前完成离线上传' }, { label: '整理用户反馈' }] },
            { label: '风险', children: [{ label: '测试机只剩一个月预算' }] },
          ],
        },
      },
    },
    ...more,
  };
}
