/*
 * Turns a legal document in Markdown into a complete HTML page, returned as a string. The text is
 * split into front matter and body; the body's placeholders are filled first and the result then
 * goes through a Markdown parser with its own link and table output. Styles are read from disk and
 * inlined. No state is kept between calls, so each call reads the document and styles again.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Marked, type Tokens } from 'marked';
import { licenses } from './licenses';
import { operatorOf } from './operator';

const folder = import.meta.dirname;
const read = (path: string) => readFileSync(join(folder, path), 'utf8');

/**
 * An instance of its own, so these options don't change the parser that `marked` shares. With
 * `breaks`, a single line break in a paragraph becomes a `<br>`.
 */
const documents = new Marked({
  breaks: true,
  // The app's reader can't show pages of other sites: links to them open in a new window.
  hooks: { postprocess: (page) => page.replaceAll('<a href="http', '<a target="_blank" rel="noopener" href="http') },
  renderer: {
    // Each cell has its column's label, which phones show above it.
    table({ header, rows }: Tokens.Table) {
      // Empty cells are merged into the one before.
      const span = (row: Tokens.TableCell[], index: number) => {
        // Counts the columns up to the next cell with text: for A, empty, empty, D, the first cell
        // gets 2 + 1 = 3. If none follows, `findIndex` gives -1, the sum is 0, and the cell takes
        // the rest of the row.
        const width = row.slice(index + 1).findIndex(({ text }) => text) + 1 || row.length - index;
        return width > 1 ? ` colspan="${width}"` : '';
      };
      // Empty cells yield an empty string and so no tag. Indexes are those of the full row, so a
      // cell after a merged one still gets its own column's label.
      const cells = (row: Tokens.TableCell[], tag: string, label: (index: number) => string) =>
        row
          .map((cell, index) => cell.text && `<${tag}${label(index)}${span(row, index)}>${this.parser.parseInline(cell.tokens)}</${tag}>`)
          .join('');
      const labels = header.map(({ text }) => ` data-l="${text}"`);
      return `<table><tr class="od-thead-row">${cells(header, 'th', () => '')}</tr>${rows
        .map((row) => `<tr>${cells(row, 'td', (index) => labels[index]!)}</tr>`)
        .join('')}</table>`;
    },
  },
});

/** Renders a document as a page. Its front matter has title, dates and version; placeholders are filled from `env`. */
export function renderLegalPage(name: string, env: { [variable: string]: string | undefined }): string {
  const operator = operatorOf(env);
  // The text before the first `---` line is ignored. Only three parts are taken, so a body must
  // not have such a line itself: what follows it would be lost.
  const [, head = '', text = ''] = read(`documents/${name}.md`).split(/^---$/m);
  // One `key: value` per line. A value can't contain a colon followed by a space, as only the
  // first two pieces count.
  const about = Object.fromEntries(head.trim().split('\n').map((line) => line.split(': ') as [string, string]));
  // Unknown names become empty text. Since this runs before parsing, the inserted text is read as
  // Markdown too.
  const filled = (value: string) =>
    value.replace(/\{(\w+)\}/g, (_, key: string) => (key === 'licenses' ? licenses() : (operator[key] ?? '')));
  const dates = [
    about.effective && `生效日期：${about.effective}`,
    about.updated && `更新日期：${about.updated}`,
    about.version && `版本 v${about.version}`,
  ]
    .filter(Boolean)
    .join(' · ');
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<base href="/odalen/legal/">
<title>${about.title} · Odalen Halvane</title>
<link rel="icon" href="/odalen/icon.svg">
<script>
if (new URLSearchParams(location.search).get('embed') === '1') {
  document.documentElement.classList.add('kx-embedded');
  // Within the app's reader, links replace this page in place of adding to the history.
  addEventListener('click', function (event) {
    var link = event.target.closest('a');
    if (!link || link.target || link.host !== location.host) return;
    event.preventDefault();
    location.replace(link.pathname + '?embed=1' + link.hash);
  });
}
</script>
<style>${read('../../src/core/styles/tokens.css')}${read('page.css')}${name === 'terms' ? '' : read('narrow-tables.css')}</style>
</head>
<body>
<header class="bar">
<button type="button" aria-label="返回" onclick="history.length > 1 ? history.back() : location.assign('/')"><svg viewBox="0 0 24 24" aria-hidden="true"><path d="M15 5l-7 7 7 7"/></svg></button>
<img src="/odalen/icon.svg" alt="" width="30" height="30">
<div><strong>${about.title}</strong><small>Odalen Halvane</small></div>
</header>
<main>
<h1>Odalen Halvane · ${about.title}</h1>
${dates && `<p class="version">${dates}</p>`}
${documents.parse(filled(text))}
<footer>${about.updated ? `© ${about.updated.slice(0, 4)} ` : ''}${operator.name}<br>
<a href="https://beian.miit.gov.cn/" target="_blank" rel="noopener">${operator.siteRecord}</a> · <a href="https://beian.miit.gov.cn/" target="_blank" rel="noopener">${operator.appRecord}</a></footer>
</main>
</body>
</html>
`;
}
