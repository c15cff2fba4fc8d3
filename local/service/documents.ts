import type { Recording, TranscriptSegment } from '../../src/core/records/recording';
import { pdf, type Paragraph } from './pdf';

// Exports a recording's minutes as Markdown, PDF or subtitles.

const two = (value: number, digits = 2) => String(Math.floor(value)).padStart(digits, '0');
const clock = (second = 0) => `${two(second / 60)}:${two(second % 60)}`;

interface Section {
  title: string;
  lines: string[];
}

const nameOf = ({ metadata }: Recording, { speaker = '' }: TranscriptSegment) => metadata?.speaker_names?.[speaker] || speaker;

/** The requested sections, in the record's view language where a translation exists. */
function sectionsOf(record: Recording, wanted: string[]): Section[] {
  const translation = record.metadata?.translations?.[record.metadata.view_lang ?? ''] as Partial<Recording> | undefined;
  const { summary = '', decisions = [], todos = [], segments = [] } = { ...record, ...translation };
  const line = (segment: TranscriptSegment) => `${clock(segment.start_sec)} ${nameOf(record, segment)}：${segment.text}`;
  const tasks = todos.map((todo) => (typeof todo === 'string' ? todo : [todo.title, todo.owner, todo.due].filter(Boolean).join('，')));
  const every = Math.max(3, Math.ceil(segments.length / 8));
  const chapters = segments.filter((_, index) => index % every === 0);
  const sections: { [name: string]: Section[] } = {
    summary: [{ title: '概览', lines: [summary] }, { title: '关键决策', lines: decisions }],
    todos: [{ title: '待办', lines: tasks }],
    chapters: [{ title: '章节', lines: chapters.map(({ start_sec, text }) => `${clock(start_sec)} ${text.slice(0, 14)}`) }],
    transcript: [{ title: '转写', lines: segments.length ? segments.map(line) : [record.transcript ?? ''] }],
    talk: [{ title: 'AI 摘要', lines: [summary] }, { title: '双方共识', lines: decisions }, { title: '待办跟进', lines: tasks }],
    duo: [{ title: '对话原文', lines: segments.flatMap((segment) => [line(segment), segment.trans ?? '']).filter(Boolean) }],
  };
  return wanted.flatMap((name) => sections[name] ?? []).filter(({ lines }) => lines.some((line) => line.trim()));
}

const MADE_BY = '本内容由 AI 生成，仅供参考';

function srt({ segments = [], duration_sec = 0 }: Recording, language: string): string {
  const time = (second: number) =>
    `${two(second / 3600)}:${two((second / 60) % 60)}:${two(second % 60)},${two((second * 1000) % 1000, 3)}`;
  return segments
    .map(({ text, trans, start_sec = 0, end_sec }, index) => {
      const end = end_sec ?? segments[index + 1]?.start_sec ?? duration_sec;
      const lines = { src: [text], dst: [trans || text], both: [text, trans] }[language] ?? [text];
      return `${index + 1}\n${time(start_sec)} --> ${time(end)}\n${lines.filter(Boolean).join('\n')}\n`;
    })
    .join('\n');
}

export function documentOf(record: Recording, format: string, wanted: string[], language = 'both'): Response {
  const answer = (body: BodyInit, type: string) => new Response(body, { headers: { 'Content-Type': type } });
  if (format === 'srt') return answer(srt(record, language), 'application/x-subrip; charset=utf-8');
  const sections = sectionsOf(record, wanted);
  const title = record.title || '录音';
  if (format === 'pdf') {
    const body = sections.flatMap((section): Paragraph[] => [
      { text: section.title, size: 14 },
      ...section.lines.map((text) => ({ text })),
    ]);
    const file = pdf([{ text: title, size: 20 }, ...body, { text: MADE_BY, size: 9 }]);
    return answer(file as Uint8Array<ArrayBuffer>, 'application/pdf');
  }
  const body = sections.map((section) => {
    const lines = section.lines.map((text) => (section.lines.length > 1 ? `- ${text}` : text));
    return `## ${section.title}\n\n${lines.join('\n')}\n`;
  });
  return answer([`# ${title}\n`, ...body, `> ${MADE_BY}\n`].join('\n'), 'text/markdown; charset=utf-8');
}
