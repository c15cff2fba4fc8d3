import { linkify } from './links';
import { declareSafe, type SafeHtml } from './safe-html';

const FENCE = '```';

/**
 * Renders Markdown from the service: headings, rules, quotes, lists, code, bold, italic and links. Everything else is escaped.
 * Takes linear time.
 */
export function renderMarkdown(source: unknown): SafeHtml {
  const pieces = String(source ?? '').replaceAll('\r\n', '\n').split(FENCE);
  // Odd indexes are code blocks. A last fence without an end is text.
  if (pieces.length % 2 === 0) pieces.push(pieces.splice(-2).join(FENCE));
  return declareSafe(pieces.map((piece, index) => (index % 2 ? codeBlock(piece) : textBlocks(piece))).join(''));
}

const ENTITIES: { [character: string]: string } = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

function escape(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}

function codeBlock(code: string): string {
  const withoutLanguage = code.replace(/^[ \t]*[\w+-]*[ \t]*\n/, '').replace(/\n$/, '');
  return `<pre class="kx-md-pre"><code>${escape(withoutLanguage)}</code></pre>`;
}

interface Line {
  tag: 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6' | 'hr' | 'blockquote' | 'ul' | 'ol' | 'p' | 'blank';
  text: string;
  /** The number of a numbered item, as written. */
  number?: string;
}

const MARKERS: [tag: Line['tag'], marker: RegExp][] = [
  ['hr', /^\s*(?:[-*_]\s*){3,}$/],
  ['blockquote', /^&gt; ?/],
  ['ul', /^[ \t]*[-*+][ \t]+/],
  ['ol', /^[ \t]*(\d+)\.[ \t]+/],
];

function readLine(line: string): Line {
  if (!line.trim()) return { tag: 'blank', text: '' };
  const heading = /^(#{1,6})\s+/.exec(line);
  if (heading) return { tag: `h${heading[1]!.length}` as Line['tag'], text: line.slice(heading[0].length) };
  for (const [tag, marker] of MARKERS) {
    const found = marker.exec(line);
    if (found) return { tag, text: line.slice(found[0].length), number: found[1] };
  }
  return { tag: 'p', text: line };
}

function textBlocks(source: string): string {
  const lines = escape(source).split('\n').map(readLine);
  let markup = '';
  let isCounting = false;
  for (let at = 0; at < lines.length; ) {
    const { tag, number } = lines[at]!;
    const run = [];
    // Lines of paragraphs and items of lists are joined; other lines are blocks of their own.
    do run.push(lines[at++]!.text);
    while (lines[at]?.tag === tag && (tag === 'p' || tag === 'ul' || tag === 'ol'));
    // A block between two items splits the list; the second part goes on counting.
    markup += tag === 'ol' && isCounting && number !== '1' ? `<ol start="${number}">${items(run)}</ol>` : block(tag, run);
    isCounting ||= tag === 'ol';
  }
  return markup;
}

const items = (lines: string[]) => lines.map((line) => `<li>${inline(line)}</li>`).join('');

function block(tag: Line['tag'], lines: string[]): string {
  if (tag === 'blank') return '';
  if (tag === 'hr') return '<hr>';
  if (tag === 'ul' || tag === 'ol') return `<${tag}>${items(lines)}</${tag}>`;
  return `<${tag}>${inline(lines.join('\n').trim()).replaceAll('\n', '<br>')}</${tag}>`;
}

function inline(text: string): string {
  return linkify(
    text
      .replace(/`([^`]+)`/g, '<code>$1</code>')
      .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
      .replace(/(^|[^*])\*([^*\n]+)\*/g, '$1<em>$2</em>'),
  );
}
