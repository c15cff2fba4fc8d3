/*
 * Runs a lecture on a stubbed `WebSocket` that opens but never sends, and checks that the
 * microphone notice and the connection notice are kept apart: losing and regaining the line leaves
 * `hasNoMicrophone` set, while a return to the page clears it.
 */
import { expect, test, vi } from 'vitest';
import { Lecture } from './lecture';

/** Connections to a service that sends nothing. */
const lines: { onclose?(event: object): void; onopen?: () => void }[] = [];

vi.stubGlobal('WebSocket', class {
  static readonly OPEN = 1;
  readyState = 1;
  bufferedAmount = 0;
  onopen?: () => void;

  constructor() {
    lines.push(this);
    // Delayed by a timer, because `onopen` can be attached only after the constructor has
    // returned.
    setTimeout(() => this.onopen?.());
  }

  send() {}
  close() {}
});

test('a lecture that has lost its microphone says so, also after a reconnection, and listens again once the user is back', async () => {
  const ask = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  const scope = new AbortController();
  const lecture = new Lecture(() => undefined, scope.signal);
  await lecture.listen();
  const stream = (await ask.mock.results[0]!.value) as MediaStream;
  ask.mockRejectedValue(new Error('in use'));
  stream.getAudioTracks()[0]!.dispatchEvent(new Event('ended'));
  await vi.waitFor(() => expect(lecture.troubles.hasNoMicrophone).toBe(true));
  await vi.waitFor(() => expect(lines).toHaveLength(1));
  lines[0]!.onclose!({ code: 1006 });
  // The lecture gives 1500 ms as its retry delay, more than `waitFor` allows by default.
  await vi.waitFor(() => expect(lines).toHaveLength(2), 5000);
  await vi.waitFor(() => expect(lecture.troubles.line).toBeUndefined());
  expect(lecture.troubles.hasNoMicrophone).toBe(true);
  // From here the microphone can be opened again, which the return to the page relies on.
  ask.mockRestore();
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(lecture.troubles.hasNoMicrophone).toBe(false));
  scope.abort();
});
