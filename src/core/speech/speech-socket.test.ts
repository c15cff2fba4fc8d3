import { afterEach, expect, test, vi } from 'vitest';
import { SpeechSocket } from './speech-socket';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A connection to a service that takes everything and says nothing by itself. */
class Line {
  static readonly OPEN = 1;
  readyState = 1;
  bufferedAmount = 0;
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: (event: { code: number }) => void;

  protected opensIn(ms: number) {
    setTimeout(() => this.onopen?.(), ms);
  }

  say(text: string, isFinal = false) {
    this.onmessage?.({ data: JSON.stringify({ type: 'subtitle.source', text, isFinal }) });
  }

  cut(code = 1006) {
    this.onclose?.({ code });
  }

  send(_: unknown) {}
  close() {}
}

/** A service that says nothing. Gives the lines to it, each with the first sample of all that came over it. */
function silentService(openingMs: number) {
  const lines: (Line & { heard: number[] })[] = [];
  vi.stubGlobal('WebSocket', class extends Line {
    heard: number[] = [];

    constructor() {
      super();
      lines.push(this);
      this.opensIn(openingMs);
    }

    override send([sample]: Int16Array) {
      this.heard.push(sample!);
    }
  });
  return lines;
}

/** A sentence of a second, and a pause. */
async function speak(speech: SpeechSocket, sample: number): Promise<void> {
  for (let tenth = 0; tenth < 15; tenth++) {
    speech.send(new Int16Array(1600).fill(tenth < 10 ? sample : 0));
    await vi.advanceTimersByTimeAsync(100);
  }
}

/** A service that takes all the sound and hangs up. Gives the times at which it was asked. */
function serviceThatHangsUp(says?: object) {
  const opened: number[] = [];
  vi.stubGlobal('WebSocket', class extends Line {
    constructor() {
      super();
      opened.push(Date.now());
      this.opensIn(0);
      if (says) setTimeout(() => this.onmessage?.({ data: JSON.stringify(says) }), 50);
      setTimeout(() => this.cut(1011), 100);
    }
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

test('who is cut off before everything was heard learns of it', async () => {
  vi.useFakeTimers();
  serviceThatHangsUp();
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 1000 }, new AbortController().signal);
  socket.send(new Int16Array(16_000));
  await vi.advanceTimersByTimeAsync(50);
  const finished = socket.finish(1800, 500);
  await vi.advanceTimersByTimeAsync(2000);
  expect(await finished).toBe(false);
});

test.each([
  ['has its time for all of it', Infinity],
  ['hears the rest again when it is cut off meanwhile', 3500],
])('a service that catches up with an outage %s', async (_, firstCutMs) => {
  vi.useFakeTimers();
  let cutMs = firstCutMs;
  // It understands ten times as fast as people speak.
  vi.stubGlobal('WebSocket', class extends Line {
    private sentences = 0;

    constructor() {
      super();
      this.opensIn(1000);
      if (cutMs < Infinity) setTimeout(() => this.cut(), 1000 + cutMs);
      cutMs = Infinity;
    }

    override send(data: unknown) {
      const [sample] = data as Int16Array;
      if (typeof data === 'string' || !sample) return;
      const text = `${sample}`.padEnd(100, '.');
      setTimeout(() => this.say(text, true), ++this.sentences * 1000);
    }
  });
  const heard: number[] = [];
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, { onSource: (text) => heard.push(parseInt(text)) }, new AbortController().signal);
  const said = Array.from({ length: 12 }, (_, sentence) => 1000 + sentence);
  for (const sentence of said) {
    socket.send(new Int16Array(160_000).fill(sentence));
    socket.send(new Int16Array(8000));
  }
  const finished = socket.finish(1800, 60_000, 4000);
  await vi.advanceTimersByTimeAsync(2500);
  // A page that ends now must have it on the device.
  expect(socket.unheard).not.toEqual([]);
  await vi.advanceTimersByTimeAsync(40_000);
  expect(heard).toEqual(said);
  expect(await finished).toBe(true);
});

test('what was said in a short outage counts as heard only once the service has said something', async () => {
  vi.useFakeTimers();
  const lines = silentService(1000);
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, {}, new AbortController().signal);
  socket.send(new Int16Array(16_000));
  await vi.advanceTimersByTimeAsync(2000);
  // The page may be closed now, and its copy of the words is the only one.
  expect(socket.unheard).toHaveLength(1);
  lines[0]!.say('Hi');
  expect(socket.unheard).toEqual([]);
});

test.each([
  ['while it is spoken', 0],
  ['in an outage of seconds', 3500],
])('the next sentence, said %s before the first has its late text, survives a cut', async (_, openingMs) => {
  vi.useFakeTimers();
  const lines = silentService(openingMs);
  const speech = new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 0 }, new AbortController().signal);
  await speak(speech, 1001);
  if (openingMs === 0) lines[0]!.say('hello there', false);
  await speak(speech, 1002);
  await vi.advanceTimersByTimeAsync(600);
  lines[0]!.say('hello there', false);
  lines[0]!.say('who is it', false);
  lines[0]!.say('Hello there.', true);
  lines[0]!.cut();
  await vi.advanceTimersByTimeAsync(openingMs + 100);
  expect(new Set(lines[1]!.heard)).toEqual(new Set([0, 1002]));
});

test('a sentence whose text comes from elsewhere takes nothing of the next one along', async () => {
  vi.useFakeTimers();
  const lines = silentService(0);
  const speech = new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 0 }, new AbortController().signal);
  await speak(speech, 1001);
  speech.send(new Int16Array(16_000).fill(1002));
  speech.forget('Hello there.');
  lines[0]!.cut();
  await vi.advanceTimersByTimeAsync(100);
  expect(new Set(lines[1]!.heard)).toEqual(new Set([0, 1002]));
});

test.each([
  ['in the middle of the last sentence', 1],
  ['before the last sentence', 0],
])('a line that dies without a word %s costs none of it', async (_, answeredPieces) => {
  vi.useFakeTimers();
  let connections = 0;
  let sentence = 'Good morning.';
  vi.stubGlobal('WebSocket', class extends Line {
    private readonly isFirst = ++connections === 1;

    constructor() {
      super();
      this.opensIn(50);
    }

    override send(data: unknown) {
      const isDead = this.isFirst && sentence !== 'Good morning.';
      if (typeof data === 'string' || (isDead && answeredPieces-- < 1)) return;
      const says = isDead ? { text: 'We', isFinal: false } : { text: sentence, isFinal: true };
      for (const type of ['subtitle.source', 'subtitle.translation']) setTimeout(() => this.onmessage?.({ data: JSON.stringify({ type, ...says }) }), 50);
    }

    /** Only who still hears it answers a goodbye. */
    override close() {
      if (!this.isFirst) setTimeout(() => this.cut(1005), 50);
    }
  });
  const heard = new Set<string>();
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, { onSource: (text, final) => final && heard.add(text) }, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(200);
  socket.send(new Int16Array(16_000).fill(9000));
  await vi.advanceTimersByTimeAsync(10_000);
  sentence = 'We meet at nine.';
  socket.send(new Int16Array(16_000).fill(9000));
  await vi.advanceTimersByTimeAsync(200);
  const finished = socket.finish(1800, 60_000, 4000);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await finished).toBe(true);
  expect([...heard]).toEqual(['Good morning.', 'We meet at nine.']);
});

test('a line on which nothing moves any more is given up soon, and what was said into it is heard over another one', async () => {
  vi.useFakeTimers();
  const heard: Set<number>[] = [];
  vi.stubGlobal('WebSocket', class extends Line {
    private readonly index = heard.push(new Set()) - 1;

    constructor() {
      super();
      this.opensIn(50);
    }

    override send([sample]: Int16Array) {
      const isDead = this.index === 0 && sample! > 10;
      if (isDead) this.bufferedAmount += 3200;
      else heard[this.index]!.add(sample!);
    }
  });
  const scope = new AbortController();
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 0 }, scope.signal);
  for (let second = 1; second <= 100; second++) {
    socket.send(new Int16Array(16_000).fill(second));
    await vi.advanceTimersByTimeAsync(1000);
  }
  scope.abort();
  expect(heard).toHaveLength(2);
  expect(heard[1]!.size).toBe(100);
});

test('what is said in an outage after a long silence is heard, and the silence isn’t sent again', async () => {
  vi.useFakeTimers();
  const lines = silentService(2000);
  const scope = new AbortController();
  const speech = new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 0 }, scope.signal);
  const hear = async (seconds: number, sample: number) => {
    for (let second = 0; second < seconds; second++) {
      speech.send(new Int16Array(16_000).fill(sample));
      await vi.advanceTimersByTimeAsync(1000);
    }
  };
  await hear(300, 1);
  lines[0]!.cut();
  await hear(3, 9000);
  scope.abort();
  const { heard } = lines[1]!;
  expect(heard.filter((sample) => sample === 9000)).toHaveLength(3);
  expect(heard.length).toBeLessThan(100);
});

test.each([
  ['the service has hung up on the silence again and again', 1000],
  ['the line has died without a word', undefined],
])('who goes on after a long pause is heard at once, though %s', async (_, code) => {
  vi.useFakeTimers();
  let heardAt = 0;
  vi.stubGlobal('WebSocket', class extends Line {
    private isDead = false;
    private idle = 0;

    constructor() {
      super();
      this.opensIn(50);
    }

    override send([sample]: Int16Array) {
      clearTimeout(this.idle);
      this.idle = window.setTimeout(() => {
        if (code) this.cut(code);
        this.isDead = true;
      }, 8000);
      if (sample === 9000 && !this.isDead) heardAt ||= Date.now();
    }
  });
  const scope = new AbortController();
  const speech = new SpeechSocket({ from: 'en', to: 'zh' }, {}, scope.signal);
  speech.send(new Int16Array(1600));
  await vi.advanceTimersByTimeAsync(600_000);
  const resumedAt = Date.now();
  for (let second = 0; second < 90; second++) {
    speech.send(new Int16Array(16_000).fill(9000));
    await vi.advanceTimersByTimeAsync(1000);
  }
  scope.abort();
  expect(heardAt - resumedAt).toBeGreaterThan(0);
  expect(heardAt - resumedAt).toBeLessThan(1000);
});

test('who goes on in another language hears all that waits, also when an outage of minutes was just over', async () => {
  vi.useFakeTimers();
  const lines = silentService(180_000);
  const scope = new AbortController();
  const speech = new SpeechSocket({ from: 'en', to: 'zh' }, {}, scope.signal);
  for (let piece = 0; piece < 24; piece++) {
    speech.send(new Int16Array(160_000).fill(9000));
    await vi.advanceTimersByTimeAsync(10_000);
  }
  new SpeechSocket({ from: 'de', to: 'zh' }, {}, scope.signal, speech.passOn());
  await vi.advanceTimersByTimeAsync(180_000);
  scope.abort();
  expect(lines[1]!.heard).toHaveLength(24);
});

test.each([
  ['', 50],
  [', also after an outage', 3000],
])('a line that is cut whenever everything was heard, in place of being closed, doesn’t keep anybody waiting%s', async (_, firstOpeningMs) => {
  vi.useFakeTimers();
  let openingMs = firstOpeningMs;
  vi.stubGlobal('WebSocket', class extends Line {
    constructor() {
      super();
      this.opensIn(openingMs);
      openingMs = 50;
    }

    override send(data: unknown) {
      if (typeof data === 'string') setTimeout(() => this.cut(), 50);
      else if ((data as Int16Array)[0]) setTimeout(() => this.say('Hello there.', true));
    }
  });
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, { retryDelay: () => 1000 }, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(100);
  for (const sample of [9000, 0, 0, 0]) {
    socket.send(new Int16Array(16_000).fill(sample));
    await vi.advanceTimersByTimeAsync(1000);
  }
  const finished = socket.finish(1800, 3_600_000, 4000);
  await vi.advanceTimersByTimeAsync(5000);
  expect(await Promise.race([finished, 'waiting'])).toBe(true);
});
