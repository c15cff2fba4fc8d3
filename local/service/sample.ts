import type { MindNode, Recording, TranscriptSegment } from '../../src/core/records/recording';

// There is no speech recogniser on this machine. A recording's text is the one that came with the upload, else this
// sample, which says what it is.
const SAMPLE = `这是本地服务的示例转写，不是你的录音内容。
我们先看一下新版本的进度，首页已经完成，剩下的是离线上传。
离线上传这周三之前要完成，由小林负责。
测试发现弱网下会重复提交，需要先修好再发布。
那我们决定把发布日期推到下周一。
请把用户反馈整理成表格，周五前发给大家。
好的，会后我来写纪要。`;

const SPEAKERS = ['说话人1', '说话人2'];

/** What the service will have made of a recording once it has finished. */
export function minutesOf(record: Recording, draft?: string): Recording {
  const sentences = (draft?.trim() || SAMPLE).split(/(?<=[。！？!?])|\n/).map((text) => text.trim()).filter(Boolean);
  const length = Math.max(record.duration_sec ?? 0, sentences.length) / sentences.length;
  const segments: TranscriptSegment[] = sentences.map((text, index) => ({
    speaker: SPEAKERS[index % SPEAKERS.length]!,
    text,
    start_sec: Math.round(index * length * 10) / 10,
    end_sec: Math.round((index + 1) * length * 10) / 10,
  }));
  const decisions = sentences.filter((text) => /决定|确定/.test(text));
  const todos = sentences.filter((text) => /要完成|请把|需要/.test(text)).map((title) => ({ title, risk_level: 'L0' as const }));
  return {
    ...record,
    title: record.title || sentences[1]?.slice(0, 18) || sentences[0]!.slice(0, 18),
    status: 'done',
    enrichment_status: 'done',
    transcript: sentences.join('\n'),
    segments,
    summary: sentences.slice(0, 3).join(''),
    decisions,
    todos,
    people: ['小林'],
    topics: ['版本进度'],
    tags: ['会议'],
    metadata: {
      ...record.metadata,
      template: 'meeting',
      summary_source: 'asr',
      diarization: { source: 'local', speakers: SPEAKERS.length, talk_time: {} },
      mindmap: { root: mindmapOf(decisions, todos.map(({ title }) => title)) },
    },
  };
}

function mindmapOf(decisions: string[], todos: string[]): MindNode {
  const branch = (label: string, leaves: string[]): MindNode => ({ label, children: leaves.map((leaf) => ({ label: leaf })) });
  return { label: '会议', children: [branch('决策', decisions), branch('待办', todos)] };
}
