/*
 * Reports the headset's name once at the start and again when it changes. The browser's
 * `devicechange` and the route's own event both end in `tell`, which ignores an unchanged name, so
 * a change reported by both gives one toast. Calls to the route run through `quietly`, because a
 * missing method or a failure there must not stop the watching.
 */
import { toast } from '../../core';
import { audioRoute, connectedHeadset } from './headset';

const SETTLE_MS = 300;

/**
 * Follows the headset until the signal aborts, and keeps its voice link open meanwhile. `changed` hears its name, or
 * an empty one.
 */
export async function watchHeadset(changed: (headset: string) => void, signal: AbortSignal): Promise<void> {
  let headset = await connectedHeadset();
  if (signal.aborted) return;
  changed(headset);
  const tell = (next: string) => {
    if (signal.aborted || next === headset) return;
    toast(next ? `已连接 ${next}，对方的话将从耳机播报` : '🎧 耳机已断开 · 译文改为外放');
    headset = next;
    changed(next);
  };
  const look = async () => tell(await connectedHeadset());
  navigator.mediaDevices?.addEventListener('devicechange', () => void look(), { signal });

  const route = audioRoute();
  if (!route) return;
  let timer = 0;
  signal.addEventListener('abort', () => clearTimeout(timer));
  // The async wrapper also turns an error thrown at once into a rejection, so the one `catch`
  // covers both.
  const quietly = (call: () => Promise<unknown> | undefined) => void (async () => call())().catch(() => undefined);
  quietly(async () => {
    const subscription = await route.addListener?.('audioDeviceChanged', ({ degraded, hasHeadset }) => {
      clearTimeout(timer);
      // A headset that comes or goes reports several times.
      timer = window.setTimeout(() => (degraded || hasHeadset === false ? tell('') : void look()), SETTLE_MS);
    });
    const remove = () => quietly(async () => subscription?.remove?.());
    // The signal may have aborted while the listener was being added. An abort handler registered
    // after that would never run, and the subscription would stay.
    if (signal.aborted) remove();
    else signal.addEventListener('abort', remove, { once: true });
  });
  if (!headset) return;
  quietly(async () => {
    await route.requestBluetoothPermission?.();
    if (signal.aborted) return;
    // Registered before `startSco`, so that an abort while the link is opening calls `stopSco`
    // too.
    signal.addEventListener('abort', () => quietly(() => route.stopSco?.()), { once: true });
    await route.startSco?.();
    await route.setPlaybackRoute?.({ route: 'headset' });
  });
}
