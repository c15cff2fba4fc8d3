import { test } from '../e2e/site';
import { median, report } from './report';

const SECTION = '## 第三项 议程\n\n讨论了**版本进度**与 `release/2.4` 的*发布安排*，见[会议纪要](https://example.com/a?b=1)。\n负责人今天确认。\n\n- 甲方周五前付款\n- 乙方下周一交货\n\n> 质量先于速度\n\n```ts\nconst a = 1 < 2;\n```\n\n';

test('a document of 200 KB never holds up the page for long', async ({ page, person }) => {
  await person.open();
  const [rendering, showing] = await page.evaluate((section) => {
    const bytes = new TextEncoder().encode(section).length;
    const source = section.repeat(Math.ceil((200 * 1024) / bytes));
    const host = document.querySelector<HTMLElement>('.phone-view.active')!;
    const runs = Array.from({ length: 9 }, () => {
      const container = document.createElement('div');
      container.className = 'kx-md';
      host.append(container);
      const start = performance.now();
      const markup = window.kxRenderMarkdown(source);
      const rendered = performance.now();
      container.innerHTML = markup as unknown as string;
      container.getBoundingClientRect();
      const shown = performance.now();
      container.remove();
      return [rendered - start, shown - start] as const;
    });
    return [runs.map(([first]) => first), runs.map(([, last]) => last)] as const;
  }, SECTION);
  console.log(`\n200 KB of Markdown: markup after ${median([...rendering]).toFixed(0)} ms, on the page after ${median([...showing]).toFixed(0)} ms`);
  report('time for Markdown against the time to show its markup', median([...rendering]) / median([...showing]), 0.5);
  report('200 KB of Markdown on the page', median([...showing]), 500, ' ms');
});
