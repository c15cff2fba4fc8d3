/*
 * Runs an `Interpreter` against a fake socket that fails after a final source text and an
 * unfinished translation. The translation must then come from the text service, which answers only
 * while `hasNetwork` is true.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { service } from '../../net/service.fixture';
import { Interpreter } from './interpreter';

/**
 * Cleared when the line breaks and set again by the next connection, so a translation request in
 * between fails.
 */
let hasNetwork = true;

/** A connection. The network breaks when the source text is complete, but only half of its translation. */
class BrokenLine {
  static readonly OPEN = 1;
  readonly readyState = 1;
  readonly bufferedAmount = 0;
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: (event: { code: number }) => void;
  private hasHeard = false;

  constructor() {
    hasNetwork = true;
    // Deferred, so that the handlers can be attached after the constructor returns.
    setTimeout(() => this.onopen?.());
  }

  send(data: unknown): void {
    // Binary data counts as speech. A text message after it brings the answer; on a connection
    // without speech it brings a close with 1005.
    if (typeof data !== 'string') this.hasHeard = true;
    else setTimeout(() => (this.hasHeard ? this.answer() : this.onclose?.({ code: 1005 })));
  }

  private answer(): void {
    this.say('subtitle.source', '我们明天不去了。', true);
    this.say('subtitle.translation', 'We will go tomorrow', false);
    hasNetwork = false;
    this.onclose?.({ code: 1006 });
  }

  close(): void {}

  private say(type: string, text: string, isFinal: boolean): void {
    this.onmessage?.({ data: JSON.stringify({ type, text, isFinal }) });
  }
}

afterEach(() => vi.unstubAllGlobals());

test('half a translation never counts as the whole: the sentence is translated from its text once the network is back', async () => {
  vi.stubGlobal('WebSocket', BrokenLine);
  service.reset(() => (hasNetwork ? Response.json({ ok: true, data: { translated: 'We won’t go tomorrow.' } }) : Response.error()));
  const spoken: string[] = [];
  const events = { onText: () => undefined, onTranslated: (text: string) => spoken.push(text) };
  const interpreter = new Interpreter({ from: 'zh', to: 'en' }, events, new AbortController().signal);
  interpreter.send(new Int16Array(1600));
  await interpreter.finish(1800, 5000);
  expect(interpreter.subtitles.text).toEqual({ src: '我们明天不去了。', dst: 'We won’t go tomorrow.' });
  // The exact list shows that the half translation was not passed on, and that the whole one came
  // once.
  expect(spoken).toEqual(['We won’t go tomorrow.']);
});
