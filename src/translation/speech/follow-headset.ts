import { toast } from '../../core';
import { currentRecording } from '../../recording';
import { audioRoute } from '../../shell';
import { connectedHeadset, knowsDevices } from './headset';

const SETTLE_MS = 300;

type Changed = (headset: string, isFirst: boolean) => void;

const quietly = (call: () => Promise<unknown>) => void call().catch(() => undefined);

/** Calls `changed` with the name of the headset, or with an empty text, at once and after each change. */
export async function followHeadset(changed: Changed, signal: AbortSignal): Promise<void> {
  let headset = await connectedHeadset();
  if (signal.aborted) return;
  changed(headset, true);
  const tell = (next: string) => {
    if (signal.aborted || next === headset) return;
    headset = next;
    changed(next, false);
  };
  const look = async () => tell(await connectedHeadset());
  navigator.mediaDevices?.addEventListener('devicechange', () => void look(), { signal });

  if (!knowsDevices()) return;
  let timer = 0;
  quietly(async () => {
    const subscription = await audioRoute.ask('addListener', 'audioDeviceChanged', ({ degraded, hasHeadset }) => {
      clearTimeout(timer);
      // Each change is reported several times.
      timer = window.setTimeout(() => (degraded || hasHeadset === false ? tell('') : void look()), SETTLE_MS);
    });
    const remove = () => quietly(async () => subscription?.remove?.());
    if (signal.aborted) remove();
    else signal.addEventListener('abort', remove, { once: true });
  });
}

/**
 * The same for a conversation. It opens the voice link of the headset, which makes its microphone the input of the phone.
 * Not during a recording: the recorder would lose its microphone, and pause.
 */
export async function talkThroughHeadset(changed: (headset: string) => void, signal: AbortSignal): Promise<void> {
  await followHeadset((headset, isFirst) => {
    if (!isFirst) toast(headset ? `已连接 ${headset}，对方的话将从耳机播报` : '🎧 耳机已断开 · 译文改为外放');
    else if (headset && !currentRecording()) openVoiceLink(signal);
    changed(headset);
  }, signal);
}

function openVoiceLink(signal: AbortSignal): void {
  if (!knowsDevices()) return;
  quietly(async () => {
    await audioRoute.ask('requestBluetoothPermission');
    if (signal.aborted) return;
    signal.addEventListener('abort', () => audioRoute.tell('stopSco'), { once: true });
    await audioRoute.ask('startSco');
    await audioRoute.ask('setPlaybackRoute', { route: 'headset' });
  });
}
