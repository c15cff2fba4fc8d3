import { loadItem, within } from '../../net';
import { plugin } from '../../shell';

interface AudioRoute {
  listAudioDevices?(): Promise<{ hasHeadset?: boolean; outputs?: { kind?: string; name?: string }[] } | undefined>;
  setPlaybackRoute?(route: { route: 'headset' }): Promise<unknown>;
  requestBluetoothPermission?(): Promise<unknown>;
  startSco?(): Promise<unknown>;
  stopSco?(): Promise<unknown>;
  addListener?(
    event: 'audioDeviceChanged',
    handler: (change: { degraded?: boolean; hasHeadset?: boolean }) => void,
  ): Subscription | Promise<Subscription>;
}

interface Subscription {
  remove?(): unknown;
}

declare global {
  interface Window {
    /** Replaces the plugin of the shell. */
    __odAudioRouteBridge?: AudioRoute;
  }
}

/** The earpiece of the phone itself: some browsers name it "Headset earpiece". */
const EARPIECE = /earpiece|听筒/i;
const HEADSET = /airpod|headphone|headset|earbud|buds|耳机|蓝牙|w[hfi]-\d|soundcore|bose|beats|bluetooth/i;
const ANSWER_MS = 1500;

/** The audio devices as the shell knows them: it sees more than the page does. */
export function audioRoute(): AudioRoute | undefined {
  if (window.__odAudioRouteBridge) return window.__odAudioRouteBridge;
  const route = loadItem('od_n1') === '0' ? undefined : (plugin('AudioRoute') as AudioRoute | undefined);
  return route?.setPlaybackRoute ? route : undefined;
}

/** The name of the connected headset, or an empty text. Never fails, and answers in time. */
export async function connectedHeadset(): Promise<string> {
  const route = audioRoute();
  if (!route?.listAudioDevices) return headsetOfPage();
  try {
    const { hasHeadset, outputs = [] } = (await within(ANSWER_MS, route.listAudioDevices())) ?? {};
    if (hasHeadset !== true) return '';
    return outputs.find(({ kind }) => kind === 'bluetooth' || kind === 'wired')?.name || '耳机';
  } catch {
    return headsetOfPage();
  }
}

/** Device names are empty until the user has allowed the microphone. */
async function headsetOfPage(): Promise<string> {
  try {
    const devices = await within(ANSWER_MS, navigator.mediaDevices.enumerateDevices());
    const found = devices.find(({ kind, label }) => kind.startsWith('audio') && HEADSET.test(label) && !EARPIECE.test(label));
    // Without the remark in brackets that the system adds.
    return found ? found.label.replace(/\s*\(.*\)\s*$/, '') || '耳机' : '';
  } catch {
    return '';
  }
}
