import type { MindNode, Recording, TranscriptSegment } from '../../src/core/records/recording';
import { newId } from './store';

// A stand-in for the transcript: the draft that was uploaded with the recording, or this sample, which says so.
export const SAMPLE = `这是本地服务的示例转写，不是你的录音内容。
我们先看一下新版本的进度，首页已经完成，剩下的是离线上传。
离线上传这周三之前要完成，由小林负责。
测试发现弱网下会重复提交，需要先修好再发布。
那我们决定把发布日期推到下周一。
请把用户反馈整理成表格，周五前发给大家。
好的，会后我来写纪要。`;

const SPEAKERS = ['说话人1', '说话人2'];

const sentencesOf = (text: string) => text.split(/(?<=[。！？!?])|\n/).map((sentence) => sentence.trim()).filter(Boolean);

/** The finished record: the transcript with speakers and times, and the minutes. */
export function heardIn(record: Recording, draft?: string): Recording {
  const sentences = sentencesOf(draft?.trim() || SAMPLE);
  const length = Math.max(record.duration_sec ?? 0, sentences.length) / sentences.length;
  return withMinutes({
    ...record,
    title: record.title || sentences[1]?.slice(0, 18) || sentences[0]!.slice(0, 18),
    transcript: sentences.join('\n'),
    segments: sentences.map((text, index) => ({
      speaker: SPEAKERS[index % SPEAKERS.length]!,
      text,
      start_sec: Math.round(index * length * 10) / 10,
      end_sec: Math.round((index + 1) * length * 10) / 10,
    })),
    metadata: { ...record.metadata, diarization: { source: 'local', speakers: SPEAKERS.length, talk_time: {} } },
  });
}

/** Writes the minutes of the present transcript. Those of a translated talk are in both languages. */
export function withMinutes(record: Recording): Recording {
  const { transcript = '', segments = [], metadata } = record;
  const spoken = segments.length ? segments : sentencesOf(transcript).map((text): TranscriptSegment => ({ text }));
  // Captions repeat the sample in a long recording.
  const matching = (pattern: RegExp) => [...new Set(
    spoken
      .filter(({ text, trans = '' }) => pattern.test(text + trans))
      .map(({ text, trans }) => [text, trans].filter(Boolean).join(' / ')),
  )];
  const decisions = matching(/决定|确定|\b(agreed?|decided?)\b/i);
  const todos = matching(/要完成|请把|需要|\b(please|must)\b/i).map((title) => ({ tid: newId(), title, risk_level: 'L0' as const }));
  // In a talk, each side has spoken its own language: for one language, the texts of one side and the translations of the other.
  const beginning = (side: 'text' | 'trans', opposite: 'text' | 'trans') => {
    const texts = spoken.slice(0, 3).map((segment) => segment[segment.dir === 'them' ? opposite : side] ?? '');
    return texts.join(' ').replace(/(?<=[。！？]) /g, '').trim();
  };
  const mindmap = { root: mindmapOf(decisions, todos.map(({ title }) => title)) };
  // Translations of earlier minutes are out of date.
  const { translations: _, ...rest } = metadata ?? {};
  return {
    ...record,
    status: 'done',
    enrichment_status: 'done',
    summary: [beginning('text', 'trans'), beginning('trans', 'text')].filter(Boolean).join('\n'),
    decisions,
    todos,
    people: ['小林'].filter((name) => transcript.includes(name)),
    topics: ['版本进度'],
    tags: ['会议'],
    metadata: { ...rest, template: rest.template || 'meeting', summary_source: 'asr', mindmap },
  };
}

/** Applies a corrected transcript. Changed sentences keep the speaker and time of the ones that they replace. */
export function corrected(before: TranscriptSegment[], transcript: string): TranscriptSegment[] {
  const lines = transcript.split('\n').map((line) => line.trim()).filter(Boolean);
  const most = Math.min(before.length, lines.length);
  let first = 0;
  while (first < most && before[first]!.text === lines[first]) first++;
  let last = 0;
  while (last < most - first && before.at(-1 - last)!.text === lines.at(-1 - last)) last++;
  const replaced = before.slice(first, before.length - last);
  const written = lines.slice(first, lines.length - last).map((text, index, { length }): TranscriptSegment => {
    const place = replaced[Math.floor((index * replaced.length) / length)] ?? before[first - 1] ?? before[first];
    return { ...place, text };
  });
  return [...before.slice(0, first), ...written, ...before.slice(before.length - last)];
}

function mindmapOf(decisions: string[], todos: string[]): MindNode {
  const branch = (label: string, leaves: string[]): MindNode => ({ label, children: leaves.map((leaf) => ({ label: leaf })) });
  return { label: '会议', children: [branch('决策', decisions), branch('待办', todos)] };
}
