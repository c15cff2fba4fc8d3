import type { Page } from '@playwright/test';

/**
 * Counts what a screen may fail to release: microphones, cameras, sockets, audio contexts, wake locks, and the timers that
 * were started while it was open. Call `from` before the screen is opened.
 */
export async function watchOpenThings(page: Page) {
  await page.addInitScript(() => {
    const tracks: MediaStreamTrack[] = [];
    const sockets: WebSocket[] = [];
    const contexts: AudioContext[] = [];
    const timers = new Set<number>();
    let locks = 0;

    const ask = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await ask(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
    window.WebSocket = class extends WebSocket {
      constructor(...args: ConstructorParameters<typeof WebSocket>) {
        super(...args);
        sockets.push(this);
      }
    };
    window.AudioContext = class extends AudioContext {
      constructor(options?: AudioContextOptions) {
        super(options);
        contexts.push(this);
      }
    };
    const { setInterval: start, clearInterval: stop } = window;
    window.setInterval = ((...args: Parameters<typeof setInterval>) => {
      const id = start(...args) as unknown as number;
      // Longer intervals belong to the app, not to the screen.
      if (args[1]! < 10_000) timers.add(id);
      return id;
    }) as typeof setInterval;
    window.clearInterval = (id) => {
      timers.delete(id as number);
      stop(id);
    };
    Object.defineProperty(navigator, 'wakeLock', {
      value: {
        async request() {
          locks++;
          return Object.assign(new EventTarget(), { release: async () => void locks-- });
        },
      },
    });
    let known = new Set<number>();
    Object.assign(window, {
      beginWatch: () => (known = new Set(timers)),
      openThings: () => ({
        tracks: tracks.filter(({ readyState }) => readyState === 'live').length,
        sockets: sockets.filter(({ readyState }) => readyState < WebSocket.CLOSING).length,
        // The one that reads translations aloud stays open.
        engines: contexts.filter((context) => context.state !== 'closed' && context !== window.__odAC).length,
        timers: [...timers].filter((id) => !known.has(id)).length,
        locks,
      }),
    });
  });
  return {
    from: () => page.evaluate(() => void (window as unknown as { beginWatch(): void }).beginWatch()),
    now: () => page.evaluate(() => (window as unknown as { openThings(): { [name: string]: number } }).openThings()),
  };
}

export const NOTHING_OPEN = { tracks: 0, sockets: 0, engines: 0, timers: 0, locks: 0 };
