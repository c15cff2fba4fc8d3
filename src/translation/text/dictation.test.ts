/*
 * Drives the text screen through `window.__odTextVoice`, with fake timers and a fake socket in
 * place of the speech service. Two presses follow each other closely, and their words must reach
 * the translation service as one text in one request. The microphone request never settles, so no
 * audio flows, and the recognized words come from `hear`.
 */
import { service } from '../../net/service.fixture';
import { afterEach, expect, test, vi } from 'vitest';
import { enter } from '.';

/** One for each press. */
const lines: Line[] = [];

class Line {
  static readonly OPEN = 1;
  readonly readyState = 1;
  readonly bufferedAmount = 0;
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: (event: { code: number }) => void;

  constructor() {
    lines.push(this);
    // The handlers can be set only after the constructor has returned, so the opening is reported
    // from a timer.
    setTimeout(() => this.onopen?.());
  }

  send(): void {}

  close(): void {
    setTimeout(() => this.onclose?.({ code: 1000 }));
  }
}

/**
 * Words go to the line of the latest press, as a recognizer's answer would.
 */
const hear = (text: string, isFinal: boolean) =>
  lines.at(-1)!.onmessage!({ data: JSON.stringify({ type: 'subtitle.source', text, isFinal }) });
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('dictated words are translated once: when the end of the sentence has come, and the user doesn’t speak on', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('WebSocket', Line);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise(() => undefined));
  service.reset(() => Response.json({ ok: true, data: { translated: 'See you' } }));
  const visit = new AbortController();
  enter({ view: document.body.appendChild(document.createElement('div')), signal: visit.signal });
  const voice = window.__odTextVoice!;
  voice.hold();
  await wait(1000);
  voice.release();
  hear('明天见面吗', false);
  await wait(500);
  hear('明天见面吗？', true);
  await wait(500);

  voice.hold();
  await wait(4000);
  hear('下午', false);
  expect(voice.state()).toEqual({ holding: true, base: '明天见面吗？', partial: '下午' });
  // The system takes the touch.
  voice.release(false);
  await wait(500);
  hear('下午？', true);
  await wait(1000);
  visit.abort();
  // `toMatchObject` also compares the length of the array: a separate request for 明天见面吗？ during
  // the second press would fail here.
  expect(service.to('translate/text')).toMatchObject([{ body: { text: '明天见面吗？下午？' } }]);
});
