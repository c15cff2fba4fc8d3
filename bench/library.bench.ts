import { test } from '../e2e/site';
import { report } from './report';

const RECORDINGS = 2000;
const PASSES = 8;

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

  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  // The same way several times: what other programs cost differs from pass to pass, what the list costs doesn't. Now
  // and then the whole list is drawn again, as it is when something happens to a recording.
  const frames = await page.evaluate(async (passes) => {
    const list = document.querySelector('.phone-rec-list')!;
    const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    const length = list.scrollHeight;
    const quickest: number[] = [];
    for (let pass = 0; pass < passes; pass++) {
      list.scrollTop = 0;
      await frame();
      let last = await frame();
      for (let step = 0; step * 400 < length; step++) {
        list.scrollTop = step * 400;
        if (step % 16 === 0) window.__kx_app._renderRecList();
        const now = await frame();
        quickest[step] = Math.min(quickest[step] ?? Infinity, now - last);
        last = now;
      }
    }
    return quickest;
  }, PASSES);
  report(`longest of ${frames.length} frames among ${RECORDINGS} recordings`, Math.max(...frames), 50, ' ms');
});
