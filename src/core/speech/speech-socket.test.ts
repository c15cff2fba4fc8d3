/*
 * Runs SpeechSocket against a simulated service and compares the final texts it reports with what
 * was said. `Line` takes the place of the global WebSocket: it turns each frame back into its
 * letter and answers after a delay, as `network` tells it to. `listen` opens a socket and returns
 * `speak`, which feeds it letter by letter. A test causes a fault through `network` or by cutting
 * a line, then advances the fake clock, without which no answer arrives. `lines`, `network` and
 * `scope` are made anew for each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pcm } from '../media';
import { SpeechSocket } from './speech-socket';

// The speech of these tests is a text: each letter is a frame of 0.1 s, and "." a silent one.

const PAUSE_FRAMES = 4;
const LATENCY_MS = 200;

/**
 * 1600 samples are 0.1 s at the 16 kHz of a translation task. The whole frame holds one value, so
 * textOf needs just the first sample: 97 is "a", 0 a dot.
 */
const frameOf = (letter: string): Pcm => new Int16Array(1600).fill(letter === '.' ? 0 : letter.charCodeAt(0));
const textOf = (frames: Pcm[]) => frames.map(([sample]) => (sample ? String.fromCharCode(sample) : '.')).join('');

/** A connection to a service that understands such speech. */
class Line {
  static readonly OPEN = 1;
  readyState = 1;
  bufferedAmount = 0;
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: (event: { code: number }) => void;
  heard = '';
  private sentence = '';
  /** Audio leaves the device and gets lost. */
  isDead = false;
  /**
   * When the latest answer is due. No later answer may overtake it.
   */
  private saysAt = 0;

  constructor() {
    lines.push(this);
    // The outage is looked up after the 50 ms, so a line made during an outage still opens if the
    // network is back by then.
    setTimeout(() => (network.isDown ? this.cut() : this.onopen?.()), 50);
  }

  send(data: Pcm | string) {
    if (network.isStuck) this.bufferedAmount += 3200;
    // Death is final for a line: when the network recovers, only a new line is heard.
    this.isDead ||= network.isDead || network.isStuck;
    if (this.isDead) return;
    // The only text that SpeechSocket sends is its request to finish, which ends the sentence
    // without a pause. The line closes 50 ms after the usual latency, so that the last text still
    // arrives.
    if (typeof data === 'string') {
      this.say(true);
      if (network.endCode) setTimeout(() => this.cut(network.endCode), LATENCY_MS + 50);
      return;
    }
    const letter = textOf([data]);
    this.heard += letter;
    if (letter !== '.') this.say(false, letter);
    else if (this.heard.endsWith('.'.repeat(PAUSE_FRAMES))) this.say(true);
  }

  private say(isFinal: boolean, letter = '') {
    this.sentence += letter;
    const text = this.sentence;
    // A pause that goes on asks for a final text with every further silent frame, but the sentence
    // is empty by then.
    if (!text) return;
    if (isFinal) this.sentence = '';
    // A final text comes at least `sentenceMs` after the answer before it, so sentences queue up
    // as they do at a slow service.
    this.saysAt = Math.max(Date.now() + LATENCY_MS, this.saysAt + (isFinal ? network.sentenceMs : 0));
    const message = { data: JSON.stringify({ type: 'subtitle.source', text, isFinal }) };
    setTimeout(() => this.onmessage?.(message), this.saysAt - Date.now());
  }

  cut(code = 1006) {
    // Without its handler, the line loses the answers that are still under way, as a real cut
    // would.
    Object.assign(this, { onmessage: undefined, readyState: 3 });
    this.onclose?.({ code });
  }

  /** A dead line doesn't report that it was closed. */
  close() {
    if (!this.isDead) setTimeout(() => this.cut(1005), 50);
  }
}

/**
 * In the order in which they were made: index 1 is the first reconnection, and the last one is the
 * current line.
 */
let lines: Line[];
let network: {
  isDown: boolean;
  /** Audio leaves the device and gets lost. */
  isDead: boolean;
  /** Audio doesn't leave the device. */
  isStuck: boolean;
  /** How the service closes a finished line; 0 when it doesn't. */
  endCode: number;
  /** How long the service needs for a sentence. */
  sentenceMs: number;
};
let scope: AbortController;

beforeEach(() => {
  lines = [];
  network = { isDown: false, isDead: false, isStuck: false, endCode: 1005, sentenceMs: 0 };
  scope = new AbortController();
  // The fake clock also drives Date.now, by which SpeechSocket measures pauses and answers.
  vi.useFakeTimers();
  vi.stubGlobal('WebSocket', Line);
});
afterEach(() => {
  scope.abort();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The asynchronous variant lets promises settle between timers. The socket needs that, as it
 * awaits its address before it connects.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

function listen() {
  const read: string[] = [];
  // Guesses are left out, so a repeated or missing sentence shows up in `read`. The fixed delay
  // makes each reconnection predictable.
  const events = { onSource: (text: string, final: boolean) => void (final && read.push(text)), retryDelay: () => 500 };
  const socket = new SpeechSocket({ from: 'en', to: 'zh' }, events, scope.signal);
  /** "|" cuts the line; an outage lasts from "[" to "]". */
  const speak = async (speech: string) => {
    for (const letter of speech) {
      if (letter === '[') network.isDown = true;
      if (letter === ']') network.isDown = false;
      if ('[|'.includes(letter)) lines.at(-1)!.cut();
      if ('[|]'.includes(letter)) continue;
      socket.send(frameOf(letter));
      // During an outage the clock stands still, so all frames pile up at once and are sent after
      // it.
      if (!network.isDown) await wait(100);
    }
  };
  return { read, socket, speak };
}

const pause = '.'.repeat(10);

test.each([
  ['in the middle of a sentence', `abcd|efgh${pause}ijk${pause}`],
  ['right after a final text', `abcd......|efgh${pause}`],
  ['before the first word', `..|abcd${pause}`],
  ['for half a minute', `abcd${pause}[${`efghijklmn${pause}`.repeat(15)}]opq${pause}`],
  ['twice within seconds', `ab[cd....efg]hijklmno|pq${pause}`],
  ['again while the service catches up', `ab[${`cdefghijkl${pause}`.repeat(10)}]${pause}....|${pause}`],
])('a line that is cut %s loses no word and repeats none', async (_, speech) => {
  const { read, speak } = listen();
  await speak(speech);
  // After an outage, the service catches up.
  await speak(pause.repeat(20));
  // A cut doesn't split a sentence: "abcd|efgh" is expected as the single text "abcdefgh", since
  // the new line hears the sentence from its start.
  expect(read).toEqual(speech.replace(/[[|\]]/g, '').split(/\.+/).filter(Boolean));
});

test('after a long silence, a new connection hears new speech soon', async () => {
  const { read, socket, speak } = listen();
  // The speech below begins with a cut, which needs a line to exist.
  await wait(100);
  for (let frame = 0; frame < 3000; frame++) socket.send(frameOf('.'));
  await speak('|abcd');
  await speak(pause.repeat(8));
  expect(read).toEqual(['abcd']);
  // Of the silence, 15 s or 150 frames are kept. With the 84 frames spoken afterwards, the new
  // line hears 234 at most.
  expect(lines[1]!.heard.length).toBeLessThan(250);
});

test.each([
  ['closes the line', {}],
  ['leaves the line open', { endCode: 0 }],
  ['cuts the line', { endCode: 1006 }],
])('finishing doesn’t wait long for a service that %s after the last words', async (_, end) => {
  // Code 1006 isn't a proper closing, and this service sends no translation, so the socket
  // connects once more and takes the second cut as the end.
  Object.assign(network, end);
  const { read, socket, speak } = listen();
  await speak(`abcd${pause}ef${pause}`);
  const finished = socket.finish(1800, 3_600_000, 4000);
  await wait(4000);
  // The race gives "waiting" if `finished` is still pending, so a failure shows at once and
  // doesn't hang the test.
  expect(await Promise.race([finished, 'waiting'])).toBe(true);
  expect(read).toEqual(['abcd', 'ef']);
});

test.each([
  ['has lost its connection', 'isDown'],
  ['is dead without a sign', 'isDead'],
  ['is stuck', 'isStuck'],
] as const)('last words are heard later when the line %s', async (_, fault) => {
  const { read, socket, speak } = listen();
  await speak(`abcd${pause}`);
  network[fault] = true;
  // `isDown` affects only lines that are opening, so the present one has to be cut by hand. The
  // other two faults give no sign.
  if (fault === 'isDown') lines[0]!.cut();
  await speak('efgh');
  const finished = socket.finish(1800, 3_600_000, 4000);
  await wait(1000);
  network[fault] = false;
  await wait(90_000);
  expect(await Promise.race([finished, 'waiting'])).toBe(true);
  expect(read).toEqual(['abcd', 'efgh']);
});

test('a slow service gets enough time for everything that was said during an outage', async () => {
  // Eight final texts at least 1.5 s apart take 10.5 s or more, far beyond the 1.8 s that `finish`
  // grants after the last audio.
  Object.assign(network, { isDown: true, endCode: 0, sentenceMs: 1500 });
  const { read, socket, speak } = listen();
  const said = ['abc', 'def', 'ghi', 'jkl', 'mno', 'pqr', 'stu', 'vwx'];
  await speak(said.join(pause));
  const finished = socket.finish(1800, 3_600_000, 4000);
  network.isDown = false;
  await wait(20_000);
  expect(await Promise.race([finished, 'waiting'])).toBe(true);
  expect(read).toEqual(said);
});

test('without a connection, finish ends in time and tells that not everything was heard', async () => {
  network.isDown = true;
  const { socket, speak } = listen();
  await speak('abcd');
  const finished = socket.finish(1800, 5000);
  await wait(5000);
  expect(await finished).toBe(false);
});

test('audio counts as unheard until the service has answered', async () => {
  network.isDown = true;
  const { socket, speak } = listen();
  await speak('abcd');
  expect(textOf(socket.unheard)).toBe('abcd');
  network.isDown = false;
  // Three frames go out when the line opens and the fourth 150 ms later, before the first answer
  // is due at 200 ms. So everything is sent here, yet nothing is answered.
  while (lines.at(-1)?.heard !== 'abcd') await wait(10);
  expect(textOf(socket.unheard)).toBe('abcd');
  await wait(LATENCY_MS);
  expect(socket.unheard).toEqual([]);
});

test('the next socket sends the unfinished sentence of the previous one', async () => {
  const { socket, speak } = listen();
  await speak(`abcd${pause}efgh`);
  new SpeechSocket({ from: 'de', to: 'zh' }, {}, scope.signal, socket.passOn());
  await wait(500);
  // Silence sent shortly before the final text may be left over, hence the dots. Nothing of "abcd"
  // may be.
  expect(lines[1]!.heard).toMatch(/^\.*efgh$/);
});

test('speech after a long pause is heard at once, though the line has died in the pause', async () => {
  const { speak } = listen();
  await speak('a');
  await wait(600_000);
  // The line dies silently, so only the gap since the last frame, longer than PAUSE_MS, can make
  // `send` renew it before "b" is lost.
  lines[0]!.isDead = true;
  await speak('bcdefghijk');
  expect(lines.at(-1)!.heard).toContain('b');
});

test('a service that keeps closing the connection isn’t sent all waiting audio each time', async () => {
  network.isDown = true;
  const { speak } = listen();
  await speak('a'.repeat(600));
  network.isDown = false;
  // Each line is cut within 200 ms of opening, when only a few of the 600 frames have left at
  // three per 150 ms.
  const hangUp = setInterval(() => lines.at(-1)!.readyState === 1 && lines.at(-1)!.cut(1011), 200);
  const before = lines.length;
  await wait(20_000);
  clearInterval(hangUp);
  const heard = lines.slice(before).reduce((sum, line) => sum + line.heard.length, 0);
  expect(heard).toBeGreaterThan(0);
  // All connections together must have received less than one full pass through the waiting audio.
  expect(heard).toBeLessThan(600);
});
