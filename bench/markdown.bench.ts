/*
 * Compares the time to render and lay out a long Markdown document with that for the same source
 * as bare text. Both are measured in the page, in turn within each of nine runs, so that changes
 * in the machine's speed affect them alike. The medians are divided, and the ratio may be at most
 * 2.
 */
import { test } from '../e2e/site';
import { median, report } from './report';

const SECTION = '## 第三项 议程\n\n讨论了**版本进度**与 `release/2.4` 的*发布安排*，见[会议纪要](https://example.com/a?b=1)。\n负责人今天确认。\n\n- 甲方周五前付款\n- 乙方下周一交货\n\n> 质量先于速度\n\n```ts\nconst a = 1 < 2;\n```\n\n';

test('a document of 200 KB holds up the page little longer than its bare text', async ({ page, person }) => {
  await person.open();
  await page.waitForFunction(() => 'kxRenderMarkdown' in window);
  const times = await page.evaluate((section) => {
    // Counts bytes, not characters, because a Chinese character takes three in UTF-8. Rounding up
    // gives at least 204,800 bytes.
    const source = section.repeat(Math.ceil((200 * 1024) / new TextEncoder().encode(section).length));
    const host = document.querySelector<HTMLElement>('.phone-view.active')!;
    const measure = (fill: (container: HTMLElement) => void) => {
      const container = document.createElement('div');
      container.className = 'kx-md';
      host.append(container);
      const start = performance.now();
      fill(container);
      // Asking for the size forces layout, which would otherwise happen after the clock has
      // stopped.
      container.getBoundingClientRect();
      const time = performance.now() - start;
      container.remove();
      return time;
    };
    const plain = (container: HTMLElement) => {
      container.style.whiteSpace = 'pre-wrap';
      container.textContent = source;
    };
    const rendered = (container: HTMLElement) => void Object.assign(container, { innerHTML: window.kxRenderMarkdown(source) });
    return Array.from({ length: 9 }, () => ({ plain: measure(plain), rendered: measure(rendered) }));
  }, SECTION);
  const [plain, rendered] = [median(times.map((run) => run.plain)), median(times.map((run) => run.rendered))];
  console.log(`\n200 KB of Markdown on the page after ${rendered.toFixed(0)} ms, as bare text after ${plain.toFixed(0)} ms`);
  report('Markdown against bare text', rendered / plain, 2);
});
