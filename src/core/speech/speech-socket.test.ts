import { afterEach, expect, test, vi } from 'vitest';
import { SpeechSocket } from './speech-socket';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A service that takes all the sound and hangs up. Gives the times at which it was asked. */
function serviceThatHangsUp(says?: object) {
  const opened: number[] = [];
  vi.stubGlobal('WebSocket', class {
    static readonly OPEN = 1;
    readyState = 1;
    onopen?: () => void;
    onmessage?: (event: { data: string }) => void;
    onclose?: (event: { code: number }) => void;

    constructor() {
      opened.push(Date.now());
      setTimeout(() => this.onopen?.());
      if (says) setTimeout(() => this.onmessage?.({ data: JSON.stringify(says) }), 50);
      setTimeout(() => this.onclose?.({ code: 1011 }), 100);
    }

    send() {}
    close() {}
  });
  return opened;
}

test.each([
  ['without a word is given ever longer to recover', undefined, [5, 8]],
  ['but understands something is asked again soon', { type: 'subtitle.source', text: 'Hi' }, [40, 60]],
] as const)('a service that hangs up %s', async (_, says, [least, most]) => {
  vi.useFakeTimers();
  const opened = serviceThatHangsUp(says);
  const scope = new AbortController();
  new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 1000 }, scope.signal);
  await vi.advanceTimersByTimeAsync(60_000);
  scope.abort();
  expect(opened.length).toBeGreaterThanOrEqual(least);
  expect(opened.length).toBeLessThanOrEqual(most);
});

test('a service that catches up with an outage has its time for all of it', async () => {
  vi.useFakeTimers();
  // It understands ten times as fast as people speak.
  vi.stubGlobal('WebSocket', class {
    static readonly OPEN = 1;
    readyState = 1;
    bufferedAmount = 0;
    onopen?: () => void;
    onmessage?: (event: { data: string }) => void;
    private sentences = 0;

    constructor() {
      setTimeout(() => this.onopen?.(), 1000);
    }

    send(data: unknown) {
      if (typeof data === 'string') return;
      const sentence = ++this.sentences;
      setTimeout(() => this.onmessage?.({ data: JSON.stringify({ type: 'subtitle.source', text: `${sentence}.`, isFinal: true }) }), sentence * 1000);
    }

    close() {}
  });
  const heard: string[] = [];
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, { onSource: (text) => heard.push(text) }, new AbortController().signal);
  for (let sentence = 0; sentence < 12; sentence++) socket.send(new Int16Array(160_000));
  void socket.finish(1800, 60_000, 4000);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(heard).toHaveLength(12);
});
