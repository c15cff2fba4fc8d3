import { expect, test, vi } from 'vitest';
import type { InjectedBridge } from '../shell';
import { startReconnect } from './reconnect';
import { card, changeCard } from './state';

test('reconnection is tried for ten minutes, not counting the time when the phone sleeps', () => {
  vi.useFakeTimers();
  const penConnect = vi.fn();
  window.KestroNative = { penConnect } as unknown as InjectedBridge;
  changeCard({ paired: { address: 'A' } });
  startReconnect();
  vi.advanceTimersByTime(10_000);
  vi.setSystemTime(Date.now() + 8 * 3_600_000);
  vi.advanceTimersByTime(590_000);
  expect(card()).toMatchObject({ reconnecting: true, reconnectGaveUp: false });
  vi.advanceTimersByTime(10_000);
  expect(card()).toMatchObject({ reconnecting: false, reconnectGaveUp: true });
  expect(penConnect).toHaveBeenCalledTimes(13);
  vi.useRealTimers();
});
