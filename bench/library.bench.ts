import { test } from '../e2e/site';
import { report } from './report';

const RECORDINGS = 2000;

test('a long list scrolls smoothly on a slow phone', async ({ page, person }) => {
  person.has(...Array.from({ length: RECORDINGS }, (_, index) => ({
    title: `第 ${index} 次会议：新版本进度与离线上传`,
    created_at: new Date(Date.now() - index * 3_600_000).toISOString(),
    people: ['甲', '乙'],
    summary: '讨论了版本进度与发布安排。'.repeat(5),
    ...(index % 9 === 0 && { metadata: { asr_pending: true } }),
  })));
  await person.open();
  const session = await page.context().newCDPSession(page);
  await page.locator('.kx-rl-row').first().waitFor();
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });

  // First through the pages as they load, then back up and down again with everything there.
  const longest = await page.evaluate(async (wanted) => {
    const list = document.querySelector('.phone-rec-list')!;
    const frame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    let longest = 0;
    let last = await frame();
    const step = async (by: number) => {
      list.scrollTop += by;
      const now = await frame();
      longest = Math.max(longest, now - last);
      last = now;
    };
    const atEnd = () => list.scrollTop + list.clientHeight >= list.scrollHeight - 1;
    while (list.querySelectorAll('.kx-rl-row').length < wanted || !atEnd()) await step(120);
    const whileLoading = longest;
    longest = 0;
    while (list.scrollTop > 0) await step(-400);
    while (!atEnd()) await step(400);
    return { whileLoading, loaded: longest };
  }, RECORDINGS);

  report(`longest frame while ${RECORDINGS} recordings load`, longest.whileLoading, 50, ' ms');
  report(`longest frame among ${RECORDINGS} recordings`, longest.loaded, 50, ' ms');
});
