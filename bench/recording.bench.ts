/*
 * Records three hours of artificial sound in a browser with a profile on disk, and checks that the
 * browser's memory grows far less than the sound. `speedUpRecorder` replaces the page's recorder,
 * and `pass` drives it with `second` events, then waits through `lastStoredSlice` until the
 * database has nearly caught up. `memory` reads the processes from `/proc`, so this needs Linux.
 * At the end, the upload must have exactly the recorded length.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, test } from '../e2e/site';
import { report } from './report';

const HOURS = 3;
/**
 * One slice per second: 10,800 slices of 8,000 bytes make 86.4 million bytes.
 */
const SLICES = HOURS * 3600;
/** One second at 64 kbit/s. */
const SLICE_BYTES = 8000;
const MB = 1_048_576;

/** A browser with a profile on disk, as on a phone. Ordinary test contexts keep databases in memory. */
const onDisk = test.extend<{ profile: string }>({
  profile: async ({}, use) => {
    const folder = mkdtempSync(`${tmpdir()}/recording-bench-`);
    await use(folder);
    // Runs after the context has closed, because `context` depends on this fixture and is torn
    // down first.
    rmSync(folder, { recursive: true, force: true });
  },
  context: async ({ profile, playwright, launchOptions, contextOptions, baseURL }, use) => {
    const context = await playwright.chromium.launchPersistentContext(profile, { ...launchOptions, ...contextOptions, baseURL });
    await use(context);
    await context.close();
  },
});

/** Memory of the browser's processes, without mapped files. */
function memory(profile: string): number {
  const processes = readdirSync('/proc').filter((name) => /^\d+$/.test(name)).flatMap((pid) => {
    try {
      const status = readFileSync(`/proc/${pid}/status`, 'utf8');
      const read = (field: string) => Number(new RegExp(`^${field}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0);
      return [
        { pid: Number(pid), parent: read('PPid'), bytes: read('RssAnon') * 1024, command: readFileSync(`/proc/${pid}/cmdline`, 'utf8') },
      ];
    } catch {
      // A process can end between the listing and the reading; it is then left out.
      return [];
    }
  });
  // Starts from the processes whose command line names the profile folder. This is unique to the
  // test, so other browsers on the machine don't count.
  const family = new Set(processes.filter(({ command }) => command.includes(profile)).map(({ pid }) => pid));
  // Adds children until a round finds no more. One round may not be enough: a child listed before
  // its parent is skipped until the parent has joined.
  for (let size = 0; size < family.size;) {
    size = family.size;
    for (const { pid, parent } of processes) if (family.has(parent)) family.add(pid);
  }
  return processes.filter(({ pid }) => family.has(pid)).reduce((sum, { bytes }) => sum + bytes, 0);
}

/** Runs in the page. */
async function lastStoredSlice(): Promise<number> {
  const settled = <T>(request: IDBRequest<T>) => new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)));
  const database = await settled(indexedDB.open('kx_running_recordings'));
  // Going backwards from the end, the first key is the highest. Keys are pairs whose second part
  // is the slice's number; an empty store gives -1.
  const cursor = await settled(database.transaction('slices').objectStore('slices').openKeyCursor(null, 'prev'));
  database.close();
  return (cursor?.key as [string, number] | undefined)?.[1] ?? -1;
}

/** Runs in the page: replaces the recorder by one that delivers seconds of sound on request. */
function speedUpRecorder(bytes: number): void {
  window.MediaRecorder = class extends EventTarget {
    static isTypeSupported = () => true;
    state = 'inactive';
    mimeType = 'audio/webm';
    start() {
      this.state = 'recording';
      // Each `second` event on the window yields one slice, however little real time has passed.
      window.addEventListener('second', () => {
        const sound = new Uint8Array(bytes);
        for (let i = 0; i < bytes; i += 100) sound[i] = Math.random() * 256;
        this.dispatchEvent(new BlobEvent('dataavailable', { data: new Blob([sound]) }));
      });
    }
    stop() {
      this.state = 'inactive';
      // `stop` is dispatched in a later task, so listeners added right after the call still hear
      // it.
      setTimeout(() => this.dispatchEvent(new Event('stop')));
    }
  } as unknown as typeof MediaRecorder;
}

onDisk(`a recording of ${HOURS} hours is on disk, not in memory`, async ({ page, person, site, profile }) => {
  await page.addInitScript(speedUpRecorder, SLICE_BYTES);
  await person.open();
  await page.locator('.phone-recbtn').tap();
  await page.waitForFunction(() => window.__kx_app.recording);
  const devtools = await page.context().newCDPSession(page);
  let passed = 0;
  const pass = async (seconds: number) => {
    for (let done = 0; done < seconds; done += 100) {
      // A hundred seconds per call; the timeout between events lets the page handle each slice
      // before the next.
      await page.evaluate(async () => {
        for (let i = 0; i < 100; i++) {
          dispatchEvent(new Event('second'));
          await new Promise((resolve) => setTimeout(resolve));
        }
      });
    }
    // Waits for the disk, which has less time here than in real recordings.
    await expect.poll(() => page.evaluate(lastStoredSlice), { timeout: 120_000 }).toBeGreaterThanOrEqual((passed += seconds) - 60);
    await devtools.send('HeapProfiler.collectGarbage');
  };
  // The first minutes fill caches and aren't measured.
  await pass(600);
  const before = memory(profile);
  // After the first 600 seconds, five passes of 1,800 and one of 1,200 make up the 10,800. All are
  // multiples of 100, the step in `pass`; another length would deliver more seconds than it
  // counts.
  for (let second = 600; second < SLICES; second += 1800) await pass(Math.min(1800, SLICES - second));
  const grown = memory(profile) - before;
  const recorded = SLICES * SLICE_BYTES;
  console.info(`\n${(recorded / MB).toFixed(0)} MB recorded, memory grew by ${(grown / MB).toFixed(1)} MB`);
  // A quarter of the sound is the limit: 21.6 million bytes for 86.4 million recorded.
  report('memory against recorded sound', grown / recorded, 0.25);

  const done = Date.now();
  await page.locator('[data-proto-state="transcript"] [data-kx-rec-act="done"]').tap();
  await expect.poll(() => site.service.shownRecords(person.phone).length, { timeout: 60_000 }).toBe(1);
  console.info(`uploaded ${((Date.now() - done) / 1000).toFixed(1)} s after Done`);
  const { id } = site.service.shownRecords(person.phone)[0]!;
  // Equality to the byte shows that no slice was lost or sent twice.
  expect(site.service.store.loadAudio(id)!.bytes.length).toBe(recorded);
});
