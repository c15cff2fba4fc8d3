/*
 * Walks at random through the app while keeping a model of where it should be. `left` holds the
 * recordings not yet deleted, and `way` the places that history leads through; each function in
 * `steps` acts on the page and updates both where needed. After each step, the loop polls `shown`
 * until the screen agrees with `here()`. Meanwhile `watchTexts` runs in the page at each frame and
 * collects texts of wrong recordings in `window.foreign`, which has to stay empty.
 */
import type { Page } from '@playwright/test';
import { expect, test } from './site';

// Taps, steps back, reloads and deletions in random order, while replies overtake each other: the screen must always show
// the recording that was opened last.

const STEPS = 40;
/**
 * A step deletes at most one recording, and the first step starts on the list, where `remove` does
 * nothing. So 40 steps leave at least one of the 40, and `left` is never empty when `open` picks
 * from it.
 */
const RECORDINGS = 40;

interface Place {
  view: string;
  of?: string;
}

declare global {
  interface Window {
    /** Texts of other recordings than the open one that were shown, even for a single frame. */
    foreign: string[];
  }
}

function watchTexts(): void {
  // The script runs again on each load, so a reload starts with an empty list.
  window.foreign = [];
  const look = () => {
    const { activeId } = window.__kx_app ?? {};
    const content =
      document.querySelector('.phone-view.active:is([data-proto-state="summary"], [data-proto-state="confirm"])')?.textContent ?? '';
    for (const [text, id] of content.matchAll(/会议(r\d+)。/g)) if (id !== activeId) window.foreign.push(`${text} while ${activeId} is open`);
    requestAnimationFrame(look);
  };
  look();
}

const shown = (page: Page) => page.evaluate(() => {
  const { activeId, activeRecord } = window.__kx_app;
  const view = document.querySelector<HTMLElement>('.phone-view.active')!.dataset.protoState;
  const hasRecording = view === 'summary' || view === 'confirm';
  // Views without a recording report no `of`, even if `activeId` is still set, and count as read,
  // so that a settled check can pass there.
  return { view, of: hasRecording ? activeId : undefined, isRead: !hasRecording || activeRecord !== null, foreign: window.foreign };
});

/** Random numbers that are the same in every run. */
function dice(seed: number): (sides: number) => number {
  // The product stays below 2^47, so it is exact. With seed 5, the first roll is 241355 % 600 =
  // 155, which delays the reply about r0 by 175 ms.
  return (sides) => (seed = (seed * 48_271) % 2_147_483_647) % sides;
}

test(`during ${STEPS} random steps, no text of another recording than the one opened last is shown`, async ({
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
  await page.addInitScript(watchTexts);
  await person.open();
  const isReady = () =>
    page.waitForFunction(() => '__kxPending' in window && 'deleteRecord' in window.__kx_app && window.__kx_app.records.length > 0);
  await isReady();

  /** The places that “back” leads through, the shown one last. */
  let way: Place[] = [{ view: 'rec' }];
  const here = () => way.at(-1)!;
  const isHere = ({ view, of }: Place) => here().view === view && here().of === of;
  const isGone = ({ of }: Place) => of !== undefined && !left.includes(of);
  const go = async (view: string, of?: string) => {
    await page.evaluate(([to, id]) => window.__kx_app._switchTo(to!, id), [view, of]);
    // Opening the place that is already shown adds no step to go back through.
    if (!isHere({ view, of })) way.push({ view, of });
  };
  const back = async () => {
    if (way.length === 1) return;
    await page.evaluate(() => history.back());
    const from = way.pop()!;
    // Skips deleted recordings and repeats of the place just left. With the list, r2, r1, r2 and
    // then r2 deleted, two steps back lead to r1 and to the list.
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
      // “Back” skips deleted recordings. After a reload, the page would first have to ask the service about them.
      if (way.some(isGone)) return;
      await page.reload();
      await isReady();
    },
    async remove() {
      const { view, of } = here();
      if (view !== 'summary') return;
      // `activeRecord` is null until the reply has come, and the deletion needs it.
      await expect.poll(() => shown(page)).toMatchObject({ of, isRead: true });
      await page.evaluate(() => window.__kx_app.deleteRecord(window.__kx_app.activeRecord!));
      await page.getByRole('dialog', { name: `确认删除「会议${of}。」` }).getByRole('button', { name: '删除' }).tap();
      const place = left.indexOf(of!);
      left.splice(place, 1);
      // The next recording moves into the gap: deleting r1 of r0, r1, r2 shows r2. After the last
      // one in the list, the one before it is shown.
      way = [...way.slice(0, -1), { view, of: left[place] ?? left.at(-1) }];
    },
  };
  const names = Object.keys(steps);
  const log: string[] = [];
  for (let step = 0; step < STEPS; step++) {
    const name = names[roll(names.length)]!;
    log.push(name);
    await steps[name]!();
    // About two of three steps don't wait for the recording to be read, so later steps overlap
    // with replies still on their way.
    const isSettled = roll(3) === 0;
    await expect
      .poll(() => shown(page), { message: log.join(' '), intervals: [20] })
      .toMatchObject({ ...here(), foreign: [], ...(isSettled && { isRead: true }) });
  }
});
