/*
 * Renders Markdown in the real document and looks at the elements the browser makes of it, not
 * only at the returned string. The first table compares exact markup, the second allows only known
 * elements, attributes and link protocols and checks that no script has run, and the third sets a
 * time limit for long input. The first two go through `show` and the lit template, while the third
 * calls `renderMarkdown` directly, so that no time for the DOM is counted.
 */
import { render } from 'lit-html';
import { afterEach, expect, test } from 'vitest';
import { $$ } from '../dom';
import { renderMarkdown } from './render';
import { markdown } from '.';

afterEach(() => document.body.replaceChildren());

/**
 * The result is the inner element, because lit leaves marker comments of its own in the host. Its
 * `innerHTML` is written anew by the browser, so a quote in text, rendered as `&quot;`, reads as a
 * plain quote again.
 */
function show(source: string): HTMLElement {
  const host = document.createElement('main');
  document.body.append(host);
  render(markdown(source), host);
  return host.querySelector<HTMLElement>('.kx-md')!;
}

const lines = (...all: string[]) => all.join('\n');
/**
 * `code` has to be escaped already, as it is compared with serialised markup.
 */
const pre = (code: string) => `<pre class="kx-md-pre"><code>${code}</code></pre>`;

// In the case with split lists, "2. b" follows a paragraph after an item was counted, so its list
// gets start="2"; "1. f" begins again without a start. In the link case, the emphasis pass first
// turns *2* in the address into an em element, and `linkify` restores the asterisks. Code gets no
// such treatment, so *in* is slanted within it.
test.each([
  ['a heading and its text', lines('## 决定', '甲方付款', '乙方交货'), '<h2>决定</h2><p>甲方付款<br>乙方交货</p>'],
  ['level six, and seven signs', lines('###### a', '####### b'), '<h6>a</h6><p>####### b</p>'],
  ['rules before lists', lines('___', '- - -', '***'), '<hr><hr><hr>'],
  ['one quote for each line', lines('> a', '>b'), '<blockquote>a</blockquote><blockquote>b</blockquote>'],
  ['lists', lines('text', '- a', '  * b', '3. c', '4. d'), '<p>text</p><ul><li>a</li><li>b</li></ul><ol><li>c</li><li>d</li></ol>'],
  ['a numbered list with lines below its items', lines('1. a', '第一行', '2. b', '- c', '', '3. d', '## e', '1. f'),
    '<ol><li>a</li></ol><p>第一行</p><ol start="2"><li>b</li></ol><ul><li>c</li></ul><ol start="3"><li>d</li></ol><h2>e</h2><ol><li>f</li></ol>'],
  ['paragraphs', 'a\r\nb\n\n\nc', '<p>a<br>b</p><p>c</p>'],
  ['emphasis', '**粗** *斜* ***both*** _no_ `*in* code`', '<p><strong>粗</strong> <em>斜</em> <em><strong>both</strong></em> _no_ <code><em>in</em> code</code></p>'],
  ['code as typed', lines('a', '```c++', '', '  *x* `y` <b>', '', '', 'z', '```', 'b'), `<p>a</p>${pre('\n  *x* `y` &lt;b&gt;\n\n\nz')}<p>b</p>`],
  ['code on one line', 'run ```npm``` now', `<p>run</p>${pre('npm')}<p>now</p>`],
  ['a fence without a partner', 'a ```b', '<p>a ```b</p>'],
  ['a link', '见 [**纪要**](/odalen/a?b=1&c=*2*)。', '<p>见 <a href="/odalen/a?b=1&amp;c=*2*" target="_blank" rel="noopener"><strong>纪要</strong></a>。</p>'],
  ['an image is shown as a link', '![a](#b)', '<p>!<a href="#b" target="_blank" rel="noopener">a</a></p>'],
  ['brackets that are no link', '[a] [b](c d) [](e) (f) ]( [g](', '<p>[a] [b](c d) [](e) (f) ]( [g](</p>'],
  ['nothing', '', ''],
])('markdown: %s', (_, source, markup) => expect(show(source)).toHaveProperty('innerHTML', markup));

/**
 * Nothing resets this mark on the top window: once one input has run it, the later cases fail too.
 */
const script = 'top.attacked=1';
test.each([
  `<script>${script}</script>`,
  `<img src=x onerror="${script}">`,
  `<svg/onload=${script}>`,
  `[a](javascript:${script})`,
  `[a](JaVaScRiPt:${script})`,
  `[a](&#106;avascript:${script})`,
  `[a](\u0001javascript:${script})`,
  `[a](data:text/html,<script>${script}</script>)`,
  `[a](vbscript:x) [b](blob:x) [c](file:///etc/passwd)`,
  `[a](http://x"onmouseover="${script})`,
  `[a](http://x'onmouseover='${script})`,
  `[a](/x\`"onmouseover="${script}\`)`,
  `[a"onclick="${script}](/x)`,
  `[a](/**x"\u00a0onclick=${script}**)`,
  '```\n</code></pre><img src=x onerror=' + script + '>\n```',
  '```"><img src=x onerror=' + script + '>\n```',
  `[a](/x\`\`\`"onclick="${script}"\`\`\`)`,
  `# <iframe srcdoc="<script>${script}</script>">`,
  `- <a href="javascript:${script}">x</a>`,
  `> <style>*{display:none}</style>`,
  `\0${'0'}\0 \u00000\u0000 %%CODE0%% {{0}} <!--0--> <!--?lit$0$-->`,
  `**<b *onclick=${script}* >** \`<\`img src=x onerror=${script}>`,
  `</div></main><form action=//x><button>x`,
  `&lt;img src=x onerror=${script}&gt;`,
])('markdown runs no code: %s', async (attack) => {
  // Just the tags that these inputs lead to. An input with a numbered list, a rule or a lower
  // heading needs its tag added here.
  const written = ['a', 'p', 'br', 'h1', 'ul', 'li', 'blockquote', 'pre', 'code', 'strong', 'em'];
  const attributes = ['href', 'target', 'rel', 'class'];
  const shown = show(attack);
  // Handlers such as `onerror` run some time after the markup is inserted, so an immediate check
  // would miss them.
  await new Promise((resolve) => setTimeout(resolve, 5));
  for (const element of $$('*', shown)) {
    expect(written).toContain(element.localName);
    for (const { name } of element.attributes) expect(attributes).toContain(name);
    // The property gives the protocol as the browser resolves it, whatever the case or control
    // characters in the source. A relative address such as /x takes the protocol of the page.
    if (element.localName === 'a') expect((element as HTMLAnchorElement).protocol).toMatch(/^(https?|mailto):$/);
  }
  expect((top as { attacked?: number }).attacked).toBeUndefined();
});

// A renderer that searches the rest of the text again for each sign needs many seconds for these.
test.each(['[', '[a](', '](', '`', '`a', '*', '**a', '```a', '# ', '>', '- ', '- x\n', '1', '\n', '\t', '<', '*a`b**c`'])(
  '200 KB of %j are rendered quickly, alone, after a fence and in a list',
  (piece) => {
    // `repeat` drops the fraction of the count: a piece of 3 characters is repeated 68,266 times,
    // which gives 204,798 characters.
    const long = piece.repeat((200 * 1024) / piece.length);
    // The fastest of three: other work on the machine only adds to the time.
    let fastest = Infinity;
    // Starting from Infinity guarantees one run; more follow only while the limit is missed.
    for (let run = 0; run < 3 && fastest >= 3000; run++) {
      const start = performance.now();
      // The limit holds for the three sources together. The final x keeps a line of nothing but
      // list signs from passing as a rule, so that the pattern has to fail at the very end.
      for (const source of [long, `\`\`\`${long}`, `- - ${long}x`]) renderMarkdown(source);
      fastest = Math.min(fastest, performance.now() - start);
    }
    expect(fastest).toBeLessThan(3000);
  },
);
