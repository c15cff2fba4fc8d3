import { expect, test } from '../e2e/site';
import { report } from './report';

const RECORDINGS = 2000;
const PASSES = 24;
const START = 40_000;
const FRAMES = 64;
/** Pixels per frame: 8,000 a second, the fastest fling of a phone. */
const SPEED = 133;

test('a long list scrolls smoothly on a slow phone', async ({ page, person }) => {
  person.has(...Array.from({ length: RECORDINGS }, (_, index) => ({
    title: `第 ${index} 次会议：新版本进度与离线上传`,
    created_at: new Date(Date.now() - index * 3 * 3_600_000).toISOString(),
    people: ['甲', '乙'],
    summary: '讨论了版本进度与发布安排。'.repeat(5),
    ...(index % 9 === 0 && { metadata: { asr_pending: true } }),
  })));
  await person.open();
  await page.evaluate(async (wanted) => {
    const list = document.querySelector('.phone-rec-list')!;
    while (list.querySelectorAll('.kx-rl-row').length < wanted) {
      list.scrollTop = list.scrollHeight;
      await new Promise(requestAnimationFrame);
    }
  }, RECORDINGS);

  // Waits for prefetching, which isn't measured.
  let lastRequest = Date.now();
  page.on('request', () => (lastRequest = Date.now()));
  await expect.poll(() => Date.now() - lastRequest, { timeout: 60_000 }).toBeGreaterThan(2000);
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  /** Processor time of the page's main thread, in ms, without other programs. */
  const worked = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  // Defined in the page, so that the cost of a call from here isn't measured.
  await page.evaluate(() => {
    Object.assign(window, {
      showFrame(top: number, redraws: boolean) {
        document.querySelector('.phone-rec-list')!.scrollTop = top;
        if (redraws) {
          const app = window.__kx_app;
          app.records = [{ ...app.records[0]!, title: `改过的会议 ${top}` }, ...app.records.slice(1)];
          app._renderRecList();
        }
        return new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      },
    });
  });
  const showFrame = (top: number, redraws: boolean) =>
    session.send('Runtime.evaluate', { expression: `showFrame(${top}, ${redraws})`, awaitPromise: true });

  // The same rows several times; each frame counts with its fastest run.
  const leastWork = async (redraws: boolean) => {
    const least: number[] = [];
    for (let pass = 0; pass < PASSES; pass++) {
      // Back to the start. The cost of this jump is over after a few frames.
      for (let frame = 0; frame < 5; frame++) await showFrame(START, false);
      let before = await worked();
      for (let frame = 0; frame < FRAMES; frame++) {
        await showFrame(START + frame * SPEED, redraws && frame % 4 === 3);
        const after = await worked();
        least[frame] = Math.min(least[frame] ?? Infinity, after - before);
        before = after;
      }
    }
    return least.reduce((sum, work) => sum + work, 0);
  };
  // With redraws, as when a recording changes.
  const list = await leastWork(true);
  // The same texts in plain paragraphs give the cost of scrolling on this machine.
  await page.evaluate(() => {
    const plain = Array.from(document.querySelectorAll('.kx-rl-rows'), (rows) => {
      const block = document.createElement('div');
      block.style.cssText = `content-visibility: auto; contain-intrinsic-height: auto ${66 * rows.childElementCount}px`;
      block.append(...Array.from(rows.children, ({ textContent }) => {
        const row = document.createElement('p');
        row.style.cssText = 'height: 66px; margin: 0';
        row.textContent = textContent;
        return row;
      }));
      return block;
    });
    const host = document.querySelector('.phone-rec-list')!;
    // The app doesn't draw into a copy.
    const copy = host.cloneNode(true) as Element;
    copy.querySelector('.kx-rl-browse')!.replaceChildren(...plain);
    host.replaceWith(copy);
  });
  const plain = await leastWork(false);
  console.log(`\n${list.toFixed(1)} ms on a phone four times slower, ${plain.toFixed(1)} ms for plain paragraphs`);
  report(`work for ${FRAMES} frames among ${RECORDINGS} recordings, against plain paragraphs`, list / plain, 2.5);
});
