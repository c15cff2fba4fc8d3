import type { Page } from '@playwright/test';
import { expect, test } from './site';

// Taps, steps back, reloads and deletions in any order, while answers overtake each other: the screen is always about what
// was asked for last.

const STEPS = 40;
const RECORDINGS = 40;

interface Place {
  view: string;
  of?: string;
}

declare global {
  interface Window {
    /** Whatever was painted, even for a moment, that isn't about the open recording. */
    foreign: string[];
  }
}

function watchWords(): void {
  window.foreign = [];
  const look = () => {
    const { activeId } = window.__kx_app ?? {};
    const words =
      document.querySelector('.phone-view.active:is([data-proto-state="summary"], [data-proto-state="confirm"])')?.textContent ?? '';
    for (const [text, id] of words.matchAll(/会议(r\d+)。/g)) if (id !== activeId) window.foreign.push(`${text} while ${activeId} is open`);
    requestAnimationFrame(look);
  };
  look();
}

const shown = (page: Page) => page.evaluate(() => {
  const { activeId, activeRecord } = window.__kx_app;
  const view = document.querySelector<HTMLElement>('.phone-view.active')!.dataset.protoState;
  const isOfOne = view === 'summary' || view === 'confirm';
  return { view, of: isOfOne ? activeId : undefined, isRead: !isOfOne || activeRecord !== null, foreign: window.foreign };
});

/** The same rolls on every run. */
function dice(seed: number): (sides: number) => number {
  return (sides) => (seed = (seed * 48_271) % 2_147_483_647) % sides;
}

test(`wherever ${STEPS} steps lead, nothing is shown of a recording but the one that was asked for last`, async ({
  page, person, site,
}) => {
  const roll = dice(5);
  const left = Array.from({ length: RECORDINGS }, (_, index) => `r${index}`);
  person.has(
    ...left.map((id, index) => ({
      id,
      title: `会议${id}。`,
      summary: `会议${id}。谈妥了。`,
      created_at: new Date(Date.now() - index * 3_600_000).toISOString(),
    })),
  );
  for (const id of left) site.service.faults.add({ path: `records/${id}`, method: 'GET', delayMs: 20 + roll(600) });
  await page.addInitScript(watchWords);
  await person.open();
  const isReady = () =>
    page.waitForFunction(() => '__kxPending' in window && 'deleteRecord' in window.__kx_app && window.__kx_app.records.length > 0);
  await isReady();

  let way: Place[] = [{ view: 'rec' }];
  const here = () => way.at(-1)!;
  const isHere = ({ view, of }: Place) => here().view === view && here().of === of;
  const isGone = ({ of }: Place) => of !== undefined && !left.includes(of);
  const go = async (view: string, of?: string) => {
    await page.evaluate(([to, id]) => window.__kx_app._switchTo(to!, id), [view, of]);
    if (!isHere({ view, of })) way.push({ view, of });
  };
  const back = async () => {
    if (way.length === 1) return;
    await page.evaluate(() => history.back());
    const from = way.pop()!;
    while (way.length > 1 && (isHere(from) || isGone(here()))) way.pop();
  };
  const steps: { [name: string]: () => Promise<unknown> } = {
    open: () => go('summary', left[roll(left.length)]),
    async openTwo() {
      await steps.open!();
      await steps.open!();
    },
    back,
    backAgain: back,
    confirm: async () => here().of && go('confirm', here().of),
    list: () => go('rec'),
    assistant: () => go('agent'),
    async reload() {
      // Whoever has deleted one since can't step back to it; a new page would have to find that out.
      if (way.some(isGone)) return;
      await page.reload();
      await isReady();
    },
    async remove() {
      const { view, of } = here();
      if (view !== 'summary') return;
      await expect.poll(() => shown(page)).toMatchObject({ of, isRead: true });
      await page.evaluate(() => window.__kx_app.deleteRecord(window.__kx_app.activeRecord!));
      await page.getByRole('dialog', { name: `确认删除「会议${of}。」` }).getByRole('button', { name: '删除' }).tap();
      const place = left.indexOf(of!);
      left.splice(place, 1);
      way = [...way.slice(0, -1), { view, of: left[place] ?? left.at(-1) }];
    },
  };
  const names = Object.keys(steps);
  const log: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const name = names[roll(names.length)]!;
    log.push(name);
    await steps[name]!();
    const isSettled = roll(3) === 0;
    await expect
      .poll(() => shown(page), { message: log.join(' '), intervals: [20] })
      .toMatchObject({ ...here(), foreign: [], ...(isSettled && { isRead: true }) });
  }
});
